export const imageAddress = ({ mimeType, data }: { mimeType: string; data: string }) =>
  `data:${mimeType};base64,${data}`
