import type { ChatAttachment } from '@shared/chat-attachments'

const SUPPORTED_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
const MAX_IMAGE_FILE_SIZE = 5 * 1024 * 1024
const MAX_IMAGE_DIMENSION = 8000

type AttachmentOutcome =
  { ok: true; attachment: ChatAttachment } | { ok: false; error: 'file_too_large' | 'dimensions_too_large' }

export const isSupportedImage = (mimeType: string) => SUPPORTED_IMAGE_TYPES.includes(mimeType)

/** Undefined for a type that models do not accept. Throws when the picture cannot be decoded. */
export async function fileToAttachment(file: File): Promise<AttachmentOutcome | undefined> {
  if (!isSupportedImage(file.type)) return undefined
  if (file.size > MAX_IMAGE_FILE_SIZE) return { ok: false, error: 'file_too_large' }
  const { width, height } = await getImageDimensions(file)
  if (Math.max(width, height) > MAX_IMAGE_DIMENSION) return { ok: false, error: 'dimensions_too_large' }

  const base64Data = await fileToBase64(file)
  const previewUrl = URL.createObjectURL(file)
  return { ok: true, attachment: { type: 'image', mimeType: file.type, base64Data, name: file.name, previewUrl } }
}

async function getImageDimensions(file: File): Promise<{ width: number; height: number }> {
  try {
    const bitmap = await createImageBitmap(file)
    const { width, height } = bitmap
    bitmap.close()
    return { width, height }
  } catch (cause) {
    throw new Error('Failed to load image', { cause })
  }
}

function fileToBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => {
      const address = String(reader.result)
      resolve(address.slice(address.indexOf(',') + 1))
    }
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
}
