import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { WindowManager } from '@main/core/windows/window-manager'
import type { StartupProgress } from './startup-progress'

export interface OfferDirectoryNeeds {
  endpoint: WindowEndpoint
  windowManager: WindowManager
  progress: StartupProgress
  showStartupWindow(): void
}

/** Lets the start-up window add a directory that was chosen elsewhere, and opens that window where there is none. */
export function offerDirectory(directory: string, needs: OfferDirectoryNeeds): void {
  const { endpoint, windowManager, progress, showStartupWindow } = needs
  const startupWindow = windowManager.get('/startup')
  if (startupWindow) {
    endpoint.push(startupWindow, 'startup.onOpenDirectory', directory)
    startupWindow.focus()
    return
  }
  progress.showProjectPicker = true
  showStartupWindow()
  const opened = windowManager.get('/startup')
  if (opened) progress.pendingDirectories.set(opened.id, directory)
}
