import { homedir } from 'node:os'
import type { WindowEndpoint } from '@main/core/bridge/window-endpoint'
import { resolveSocketPath } from '@main/core/environment/socket-path'
import { registerFileRequests } from '@main/core/files/file-requests'
import { registerConsoleRequests } from '@main/core/logging/console-requests'
import { registerPortRequests } from '@main/core/network/port-requests'
import type { WindowFactory } from '@main/core/windows/window-factory'
import { WindowManager } from '@main/core/windows/window-manager'
import { registerWindowRequests } from '@main/core/windows/window-requests'
import type { DesktopShell } from '@main/desktop/shell'
import type { Services } from './services'

interface HandlersNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  services: Services
  windows: WindowFactory
  dataDir: string
}

/** Answers the windows' named requests that are no structured calls. */
export function bootstrapHandlers({ shell, endpoint, services, windows, dataDir }: HandlersNeeds) {
  const windowManager = new WindowManager(windows.createSecondaryWindow)
  registerPortRequests(endpoint)
  registerWindowRequests({
    shell,
    endpoint,
    windowManager,
    platform: process.platform,
    homeDirectory: homedir(),
    showStartupWindow: windows.showStartupWindow,
    showsProject: (window) => services.webContentsToWindowId.has(window.id),
  })
  registerConsoleRequests({
    endpoint,
    logBuffer: services.logBuffer,
    dataDir,
    socketPath: () => resolveSocketPath(dataDir),
  })
  registerFileRequests(endpoint)
  return { windowManager }
}
