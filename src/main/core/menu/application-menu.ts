/*
 * Assembles the menu from the list of repositories, the start-up progress and two development
 * switches, then gives it to the shell, the shortcuts and the pages. A smaller menu is installed
 * at once, and each rebuild fetches the repositories and replaces it. Pages receive a serialized
 * template and send back action ids, which are looked up in the map made with that same template.
 * The switches live in this closure, so whatever changes one must also start a rebuild.
 */
import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { Shortcuts } from '@main/core/shortcuts/shortcuts'
import type { StartupProgress } from '@main/core/startup/startup-progress'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { WindowManager } from '@main/core/windows/window-manager'
import type { DesktopShell } from '@main/desktop/shell'
import {
  ListRepositoriesRequestSchema,
  type Repository,
  RepositoryWindowService,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { createMenuActions } from './menu-actions'
import { buildApplicationMenuTemplate, type MenuOptions, type RecentProject } from './menu-template'
import { type SerializedMenu, serializeMenuTemplate } from './serialize-menu'

export interface ApplicationMenuNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  registry: ServiceRegistry
  windowManager: WindowManager
  shortcuts: Shortcuts
  progress: StartupProgress
  log(text: string): void
  platform: string
  showStartupWindow(): void
  openProjectWindow(projectId: string): void
  /** The check that the user asks for and gets an answer from. */
  checkForUpdates(): void
}

const MAX_RECENT_PROJECTS = 10

/**
 * The application's one menu: installed in the shell, and drawn by pages where the system shows none. Until the first
 * rebuild it offers only what works during the start.
 */
export function createApplicationMenu(needs: ApplicationMenuNeeds): { rebuildMenu(): Promise<void> } {
  const { shell, endpoint, registry, windowManager, shortcuts, progress, log, platform } = needs
  // Both conditions are needed: macOS without a native menu gets the layout that pages draw.
  const layout = platform === 'darwin' && shell.hasNativeMenu ? 'mac-menu-bar' : 'in-window'
  let current: SerializedMenu = { template: [], actionMap: new Map() }
  let devMenuBarOverride = false
  let devPanelVisible = false
  // Rebuilds wait for a call and may finish out of order. If rebuild 2 is applied while 1 still
  // waits, 1 then finds 1 < 2 and gives up. If 1 finishes first, it is applied and 2 replaces it.
  let lastRebuild = 0
  let appliedRebuild = 0

  const actions = createMenuActions({
    ...needs,
    toggleDevMenuBarOverride() {
      devMenuBarOverride = !devMenuBarOverride
      endpoint.broadcast('menu.onDevMenuBarOverrideChanged', devMenuBarOverride)
      rebuildSoon()
    },
    toggleDebugPanel() {
      devPanelVisible = !devPanelVisible
      endpoint.broadcast('onToggleDebugPanel', devPanelVisible)
      rebuildSoon()
    },
  })

  function install(recent: RecentProject[], openRepositories: MenuOptions['openRepositories']) {
    // The options are read here, after the repositories have arrived, so they describe the windows
    // and switches as they are when the menu is applied, not when it was asked for.
    const options = {
      isInitialized: progress.initialized,
      hasCloseableWindow: windowManager.openCount('/repository/') > 0,
      isDev: !shell.isPackaged,
      openRepositories,
      devMenuBarOverride,
      devPanelVisible,
    }
    const template = buildApplicationMenuTemplate(actions, layout, recent, options)
    // Only the shell and the shortcuts get the filtered list; the caller serializes the full
    // template, brand marker included.
    const native = template.filter(({ kind }) => !kind)
    shell.setApplicationMenu(native)
    shortcuts.setMenu(native)
    return { template, options }
  }

  // Rejects when the repositories cannot be listed, and the menu before it then stays in place.
  // Callers have to handle that, as `rebuildSoon` does.
  async function rebuildMenu(): Promise<void> {
    const rebuild = ++lastRebuild
    log(`MENU-REBUILD: rebuildMenu called — appInitialized=${progress.initialized}`)
    shortcuts.setInitialized(progress.initialized)
    const request = create(ListRepositoriesRequestSchema)
    const listed = await callsOf(registry, RepositoryWindowService).listRepositories(request)
    // A newer rebuild has already been applied.
    if (rebuild < appliedRebuild) return
    appliedRebuild = rebuild

    // Names are made distinct over all repositories before the two lists are drawn from them, so a
    // project has the same label in both.
    const repositories = withDistinctNames(listed.repositories)
    const { template, options } = install(
      recentProjects(repositories),
      repositories.filter(({ isOpen }) => isOpen),
    )
    // Replaced before the broadcast, so a page that reacts at once finds its action ids in the new
    // map.
    current = serializeMenuTemplate(template)
    endpoint.broadcast('menu.onTemplateChanged', current.template)
    log(
      `MENU-REBUILD: menu applied successfully — isInitialized=${options.isInitialized}, hasCloseableWindow=${options.hasCloseableWindow}`,
    )
  }

  function rebuildSoon(): void {
    rebuildMenu().catch((error) => log(`MENU-REBUILD: rebuildMenu failed: ${error}`))
  }

  endpoint.handle('menu.getTemplate', () => current.template)
  endpoint.handle('menu.getDevMenuBarOverride', () => devMenuBarOverride)
  // An id that the current map does not have, such as one from an older template, does nothing.
  endpoint.on('menu.execute', (_window, actionId) => current.actionMap.get(actionId)?.())
  // A page reports the state it already shows, so unlike the toggle this sends no broadcast and
  // only updates the check mark.
  endpoint.on('dev.setDebugPanelVisible', (_window, visible) => {
    devPanelVisible = visible
    rebuildSoon()
  })
  // Installs the shell's first menu but leaves `current` empty: pages get an empty template until
  // a rebuild succeeds.
  install([], [])
  return { rebuildMenu }
}

/** Adds the directory to the names of projects that are named alike, such as two clones. */
function withDistinctNames(repositories: Repository[]): Repository[] {
  // Two projects 'app' in /a/app and /b/app become 'app (/a/app)' and 'app (/b/app)'. Renamed
  // entries are copies, so the listed objects keep their names.
  return repositories.map((repository) => {
    const { name, directoryPath } = repository
    const isShared = repositories.some((other) => other !== repository && other.name === name)
    return isShared ? { ...repository, name: `${name} (${directoryPath})` } : repository
  })
}

/** Those that were ever opened, the last one first. */
function recentProjects(repositories: Repository[]): Repository[] {
  // The filter makes a new array, so sorting leaves the caller's list in its order.
  return repositories
    .filter(({ lastOpenedAt }) => lastOpenedAt)
    .sort((one, other) => {
      // Equal times fall back to the name, which keeps the order the same from one rebuild to the
      // next. Times are compared as text, which needs them all in one sortable format.
      if (one.lastOpenedAt === other.lastOpenedAt) return one.name.localeCompare(other.name)
      return one.lastOpenedAt < other.lastOpenedAt ? 1 : -1
    })
    .slice(0, MAX_RECENT_PROJECTS)
}
