/*
 * Opens the smaller windows through the window manager, which finds a window by its route. When
 * the route is already open, that window is focused and the size and title given here have no
 * effect.
 */
import type { WindowManager } from './window-manager'

export function openConsole(windowManager: WindowManager): void {
  windowManager.open('/console', { width: 900, height: 500 })
}

/** Every query has a window of its own. */
export function openSettings(windowManager: WindowManager, query = new URLSearchParams()): void {
  // An empty query must not leave a bare `?`, which would count as another route.
  windowManager.open(query.size > 0 ? `/settings?${query}` : '/settings', { width: 800, height: 500 })
}

export function openHelp(windowManager: WindowManager, question?: string): void {
  // Encoding keeps a question such as `a&b` in one parameter, as `a%26b`.
  const route = question ? `/help?q=${encodeURIComponent(question)}` : '/help'
  windowManager.open(route, { width: 900, height: 600, title: 'Ivra Help' })
}

/** Every other name than "terms" shows the privacy policy. */
export function openLegalDocument(windowManager: WindowManager, document: string): void {
  const title = document === 'terms' ? 'Terms of Service' : 'Privacy Policy'
  windowManager.open(`/legal/${document}`, { width: 700, height: 600, title })
}
