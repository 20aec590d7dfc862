import font from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline'
import icon from '../../../resources/icons/icon-256.png?inline'

/** Adds the font and the icon of the application's windows. A dialog has its own origin and cannot load them. */
export function withWindowLook(html: string): string {
  const face = `@font-face { font-family: Inter; font-weight: 100 900; src: url(${font}) }`
  return html.replace('</head>', () => `<link rel="icon" href="${icon}" /><style>${face}</style></head>`)
}
