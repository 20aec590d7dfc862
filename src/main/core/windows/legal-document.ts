import type { WindowManager } from './window-manager'

/** Every other name than "terms" shows the privacy policy. */
export function openLegalDocument(windowManager: WindowManager, document: string): void {
  const title = document === 'terms' ? 'Terms of Service' : 'Privacy Policy'
  windowManager.open(`/legal/${document}`, 700, 600, undefined, undefined, title)
}
