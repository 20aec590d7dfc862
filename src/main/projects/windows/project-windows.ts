import { setImmediate as nextTurn } from 'node:timers/promises'
import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { debounce } from '@main/core/debounce'
import type { Lifecycle } from '@main/core/lifecycle/quit'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { placeOnScreen, REPO_WINDOW_HEIGHT, REPO_WINDOW_WIDTH } from '@main/core/windows/geometry'
import type { WindowManager } from '@main/core/windows/window-manager'
import type { DesktopShell, Rectangle, ShellWindow } from '@main/desktop/shell'
import {
  GetFocusedWindowRouteRequestSchema,
  GetOpenWindowsRequestSchema,
  RepositoryWindowService,
  SetFocusedWindowRouteRequestSchema,
  UpdateWindowStateRequestSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { trackerPreferenceQuery } from '@shared/startup'
import { saveOpenWindow } from '../records/repository-record'
import { type ProjectResources, startProjectResources } from './project-resources'

interface ProjectWindowNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  registry: ServiceRegistry
  connection: DatabaseConnection
  windowManager: WindowManager
  /** The project of each page, by the page's id. This module updates it. */
  webContentsToWindowId: Map<number, string>
  lifecycle: Pick<Lifecycle, 'closingConfirmed' | 'closeConfirmed'>
  log(text: string): void
  isQuitting(): boolean
  rebuildMenu(): Promise<void>
  resources: ProjectResources
}

export type ProjectWindows = ReturnType<typeof createProjectWindows>

const WINDOW_STATE_DEBOUNCE_MS = 500

/** The windows of projects, one for each, which come back at the next start where they were. */
export function createProjectWindows(needs: ProjectWindowNeeds) {
  const { shell, endpoint, connection, windowManager, webContentsToWindowId, log, isQuitting } = needs
  const { closingConfirmed, closeConfirmed } = needs.lifecycle
  const projects = callsOf(needs.registry, RepositoryWindowService)
  const isOpen = (projectId: string) => windowManager.isOpen(routeOf(projectId))
  /** By project; each follows the project to another directory. */
  const directoryFollowers = new Map<string, () => void>()

  /** Focuses the project's window when there is one. */
  function open(projectId: string, bounds: Partial<Rectangle> = {}, trackerPreference?: string): ShellWindow {
    const { x, y, width = REPO_WINDOW_WIDTH, height = REPO_WINDOW_HEIGHT } = bounds
    const route = routeOf(projectId)
    log(`REPO-WINDOW: openRepoWindow id=${projectId} ${width}x${height} x=${x} y=${y}`)
    if (isOpen(projectId)) {
      log(`REPO-WINDOW: window already open for route=${route}, focusing`)
      directoryFollowers.get(projectId)?.()
      return windowManager.open(route)
    }
    const hasPosition = x !== undefined && y !== undefined
    const place = hasPosition ? placeOnScreen({ x, y, width, height }, shell.workAreas()) : undefined
    const query = trackerPreferenceQuery(trackerPreference)
    const window = windowManager.open(route, { ...(place ?? { width, height }), query })
    attach(window, projectId)
    return window
  }

  /** Makes a window that shows the project's page the project's window. */
  function attach(window: ShellWindow, projectId: string): void {
    let isClosing = false
    webContentsToWindowId.set(window.id, projectId)
    directoryFollowers.set(projectId, startProjectResources(window, projectId, needs))

    const saveSoon = debounce(() => void saveState(window, projectId, true), WINDOW_STATE_DEBOUNCE_MS)
    void saveState(window, projectId, true).then(rebuildMenu)
    // A start-up window is only now being moved to the project's place.
    saveSoon()
    window.on('move', saveSoon)
    window.on('resize', saveSoon)
    window.on('focus', () => {
      const request = create(SetFocusedWindowRouteRequestSchema, { route: routeOf(projectId) })
      projects.setFocusedWindowRoute(request).catch(ignoreLogged)
    })

    window.on('close', (event) => {
      log(`REPO-WINDOW-CLOSE: close event for id=${projectId} page=${window.id} — isQuitting=${isQuitting()}`)
      isClosing = closingConfirmed.delete(window.id) || isQuitting()
      if (isClosing) return
      event.hold()
      // A crashed page can neither ask nor answer.
      if (window.crashed) return void closeConfirmed(window)
      window.focus()
      endpoint.push(window, 'onCloseWindowConfirm')
    })
    window.on('closed', async () => {
      const remaining = windowManager.openCount('/repository/')
      log(
        `REPO-WINDOW-CLOSE: closed event for id=${projectId} — isQuitting=${isQuitting()}, remainingRepoWindows=${remaining}`,
      )
      webContentsToWindowId.delete(window.id)
      saveSoon.cancel()
      const comesBack = isQuitting() || (!isClosing && (await haveAllGone(shell)))
      await saveState(window, projectId, comesBack)
      if (!isQuitting()) await rebuildMenu()
    })
  }

  async function saveState(window: ShellWindow, projectId: string, isOpen: boolean): Promise<void> {
    const request = create(UpdateWindowStateRequestSchema, { id: projectId, isOpen, ...window.bounds })
    await projects.updateWindowState(request).catch(ignoreLogged)
  }

  /** Synchronous and in one transaction, because the process is about to exit. */
  function saveOpenWindows(): void {
    if (!connection.isOpen()) return
    inTransaction(connection, () => {
      for (const { id, bounds } of shell.windows()) {
        const projectId = webContentsToWindowId.get(id)
        if (projectId) saveOpenWindow(connection, projectId, bounds)
      }
    })
  }

  /** Reopens the windows that were open at the last quit, beside that of the project that the user has now. */
  async function restore(chosenProjectId: string): Promise<void> {
    // Read first: each window that opens takes the focus and overwrites the stored route.
    const { route: focused } = await projects.getFocusedWindowRoute(create(GetFocusedWindowRouteRequestSchema))
    const { repositories } = await projects.getOpenWindows(create(GetOpenWindowsRequestSchema))
    const windows = repositories
      .filter(({ id }) => id !== chosenProjectId)
      .map(({ id, windowWidth, windowHeight, windowX: x, windowY: y }) => {
        const width = windowWidth || REPO_WINDOW_WIDTH
        const height = windowHeight || REPO_WINDOW_HEIGHT
        log(
          `STARTUP: restoring window for ${id} size=${width}x${height} (from repo row: ${windowWidth}x${windowHeight})`,
        )
        return open(id, { width, height, x, y })
      })
    await Promise.all(windows.map(untilLoaded))
    if (!windowManager.isOpen(focused)) return
    log(`STARTUP: restoring focus to ${focused}`)
    windowManager.open(focused)
  }

  async function rebuildMenu(): Promise<void> {
    await needs.rebuildMenu().catch((error) => log(`MENU-REBUILD: project window rebuildMenu failed: ${error}`))
  }

  return { open, attach, saveOpenWindows, restore }
}

const routeOf = (projectId: string) => `/repository/${projectId}`

/** The registry logs every call that fails, and a window works without its record. */
function ignoreLogged(): void {}

/**
 * A window that closes unconfirmed had a crashed page, or the browser has crashed. In the second case all windows close
 * at once, and they should reopen at the next start.
 */
async function haveAllGone(shell: DesktopShell): Promise<boolean> {
  await nextTurn()
  return !shell.windows().some(({ visible }) => visible)
}

function untilLoaded(window: ShellWindow): Promise<void> {
  return new Promise((resolve) => {
    if (window.usable) resolve()
    window.on('loaded', resolve)
    window.on('closed', resolve)
  })
}
