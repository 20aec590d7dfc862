import { resolveSocketPath } from '@main/core/environment/socket-path'
import { registerFileRequests } from '@main/core/files/file-requests'
import type { Lifecycle } from '@main/core/lifecycle/quit'
import { registerConsoleRequests } from '@main/core/logging/console-requests'
import { createApplicationMenu } from '@main/core/menu/application-menu'
import { registerPortRequests } from '@main/core/network/port-requests'
import type { Shortcuts } from '@main/core/shortcuts/shortcuts'
import type { StartupProgress } from '@main/core/startup/startup-progress'
import { createAutoUpdater } from '@main/core/updates/auto-updater'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { WindowFactory } from '@main/core/windows/window-factory'
import { WindowManager } from '@main/core/windows/window-manager'
import { registerWindowRequests } from '@main/core/windows/window-requests'
import type { DesktopShell } from '@main/desktop/shell'
import { createProjectWindows, registerProjectWindowRequests } from '@main/projects'
import { appVersion, updateBaseUrl } from './build-values'
import type { Services } from './services'

interface HandlersNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  services: Services
  windows: WindowFactory
  lifecycle: Lifecycle
  shortcuts: Shortcuts
  progress: StartupProgress
  dataDir: string
  log(text: string): void
  isQuitting(): boolean
  setQuitting(quitting: boolean): void
}

export type Handlers = ReturnType<typeof bootstrapHandlers>

/** Builds what manages windows, and answers the windows' named requests that are no structured calls. */
export function bootstrapHandlers(needs: HandlersNeeds) {
  const { shell, endpoint, services, windows, dataDir } = needs
  const { registry, connection, webContentsToWindowId } = services.core
  const { showStartupWindow } = windows
  const platform = process.platform
  const windowManager = new WindowManager(windows.createSecondaryWindow)

  registerPortRequests(endpoint)
  registerFileRequests(endpoint)
  registerConsoleRequests({
    endpoint,
    logBuffer: services.core.logBuffer,
    dataDir,
    socketPath: () => resolveSocketPath(dataDir, process.platform),
  })
  registerWindowRequests({
    shell,
    endpoint,
    windowManager,
    platform,
    showStartupWindow,
    showsProject: (window) => webContentsToWindowId.has(window.id),
  })

  const projectWindows = createProjectWindows({
    ...needs,
    registry,
    connection,
    windowManager,
    webContentsToWindowId,
    resources: {
      worktrees: services.projects.gitHandle,
      processes: services.agents.tabProcesses,
      sandboxes: services.isolation.sandboxes.forProjects,
    },
    rebuildMenu: () => menu.rebuildMenu(),
  })
  registerProjectWindowRequests({ ...needs, registry, windowManager, projectWindows, showStartupWindow })

  const updates = createAutoUpdater({
    shell,
    updateBaseUrl,
    build: { platform, arch: process.arch, version: appVersion },
    setQuitting(quitting) {
      if (quitting) projectWindows.saveOpenWindows()
      needs.setQuitting(quitting)
    },
    onStateChange: (state) => endpoint.broadcast('updates.onStateChanged', state),
  })
  endpoint.handle('updates.getState', updates.getUpdateState)
  endpoint.on('updates.showRestartDialog', () => void updates.showRestartDialog())
  shell.onWillQuit(updates.dispose)

  const menu = createApplicationMenu({
    ...needs,
    registry,
    windowManager,
    platform,
    showStartupWindow,
    openProjectWindow: (projectId) => projectWindows.open(projectId),
    checkForUpdates: () => void updates.checkForUpdates(),
  })
  return { windowManager, projectWindows, updates, rebuildMenu: menu.rebuildMenu }
}
