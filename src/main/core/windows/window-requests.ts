import { withDirectoryPickerDefaults } from '@main/core/environment/directory-picker'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import { openConsole, openHelp, openLegalDocument, openSettings } from './secondary-windows'
import type { WindowManager } from './window-manager'

interface WindowRequestNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  windowManager: WindowManager
  platform: string
  showStartupWindow(): void
  /** Whether the window shows a project; such a window is always asked before it closes. */
  showsProject(window: ShellWindow): boolean
}

/** Opens the secondary windows and dialogs that pages ask for, and moves the windows themselves. */
export function registerWindowRequests(needs: WindowRequestNeeds): void {
  const { shell, endpoint, windowManager } = needs

  endpoint.handle('selectDirectory', async () => {
    return (await shell.chooseDirectory(withDirectoryPickerDefaults({}))) ?? null
  })
  endpoint.handle('getWindowBounds', (window) => window.bounds)
  endpoint.handle('showStartupWindow', () => needs.showStartupWindow())
  endpoint.handle('openExternal', async (_window, url) => {
    if (!/^https?:\/\//.test(url)) throw new Error('Only HTTP and HTTPS URLs are allowed')
    await shell.openExternal(url)
  })

  endpoint.handle('openSettings', (_window, tab, repositoryId, section) => {
    const query = new URLSearchParams()
    for (const [key, value] of Object.entries({ tab, repositoryId, section })) if (value) query.set(key, value)
    openSettings(windowManager, query)
  })
  endpoint.handle('openConsole', () => openConsole(windowManager))
  endpoint.handle('openHelp', (_window, question) => openHelp(windowManager, question))
  endpoint.handle('openLegalDocument', (_window, document) => openLegalDocument(windowManager, document))

  endpoint.on('setWindowTitle', (window, title) => window.setTitle(title))
  endpoint.on('windowControls.minimize', (window) => window.minimize())
  endpoint.on('windowControls.maximize', (window) => {
    if (window.maximized) window.restore()
    else window.maximize()
  })
  endpoint.on('windowControls.close', (window) => {
    if (needs.platform === 'win32' && !needs.showsProject(window)) window.destroy()
    else window.close()
  })
  endpoint.handle('windowControls.isMaximized', (window) => window.maximized)
  endpoint.on('gate.continue', () => {})
}
