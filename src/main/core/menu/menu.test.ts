/*
 * Checks the application menu at three stages: the template built from options, the records and
 * actions serialized from it, and the running menu that redraws itself from a project list. The
 * first two use fake actions that note their calls in the shared `ran`, which has to be emptied
 * before it is read. The running menu gets a project service whose answers are held back, so a
 * test decides the order in which they arrive, and clicks are imitated by sending an action's id.
 */
import { create } from '@bufbuild/protobuf'
import { registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import { createShortcuts } from '@main/core/shortcuts/shortcuts'
import type { StartupProgress } from '@main/core/startup/startup-progress'
import type { DesktopShell } from '@main/desktop/shell'
import type { MenuTemplateItem } from '@shared/application-menu'
import {
  ListRepositoriesResponseSchema,
  RepositoryWindowService,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { createShortcutMatcher, parseAccelerator } from '@shared/shortcuts'
import { describe, expect, it, vi } from 'vitest'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { createApplicationMenu } from './application-menu'
import {
  buildApplicationMenuTemplate,
  type MenuActions,
  type MenuLayout,
  type MenuOptions,
  type TemplateItem,
} from './menu-template'
import { serializeMenuTemplate } from './serialize-menu'

const ran: string[] = []
/**
 * Every property read yields a function, so no action needs a stub. `openRepository('a')` notes
 * "openRepository a", while a call without an id notes the bare name because the filter drops the
 * missing one.
 */
const actions = new Proxy({} as MenuActions, {
  get: (_, name) => (id?: string) => void ran.push([name, id].filter(Boolean).join(' ')),
})
const running: MenuOptions = {
  isInitialized: true,
  hasCloseableWindow: true,
  isDev: false,
  openRepositories: [],
  devMenuBarOverride: false,
  devPanelVisible: false,
}
const project = (id: string, name: string) => ({ id, name, directoryPath: `/${id}`, lastOpenedAt: '' })

/**
 * Goes depth first, a parent before its submenu, so the order is that of the menu. `matches`
 * decides about one item only: the children of an item that fails it are still visited.
 */
const labels = (items: TemplateItem[], matches = (_: TemplateItem) => true): string[] =>
  items.flatMap((item) => [
    ...(item.label && matches(item) ? [item.label] : []),
    ...labels(item.submenu ?? [], matches),
  ])

describe('the template', () => {
  const disabled = (options: Partial<MenuOptions>, layout: MenuLayout = 'in-window') =>
    labels(
      buildApplicationMenuTemplate(actions, layout, [project('1', 'One')], { ...running, ...options }),
      ({ enabled }) => enabled === false,
    )

  it('disables the items that cannot be used yet', () => {
    const untilInitialized = ['New Project', 'Open Project…', 'Recent Projects', 'Close Window', 'Console', 'Ask Ivra']
    // In the window, Settings belongs to the File menu, so index 4 puts it between 'Close Window'
    // and 'Console'. On the macOS menu bar it comes first.
    expect(disabled({ isInitialized: false })).toEqual([...untilInitialized.toSpliced(4, 0, 'Settings')])
    expect(disabled({ isInitialized: false }, 'mac-menu-bar')).toEqual(['Settings…', ...untilInitialized])
    expect(disabled({ hasCloseableWindow: false })).toEqual(['Close Window', 'Next Tab', 'Previous Tab'])
    expect(disabled({})).toEqual([])
  })

  it('has the development items in development builds only', () => {
    const build = (isDev: boolean) =>
      labels(buildApplicationMenuTemplate(actions, 'in-window', [], { ...running, isDev }))
    expect(build(true).filter((label) => !build(false).includes(label))).toEqual([
      'Toggle Developer Tools',
      'Development Build',
      'Product Demo',
      'Start Product Tour',
      'Dismiss Product Tour',
      'Toggle Activity Feed',
      'Show Windows Menu Bar',
      'Show Debug Panel',
    ])
  })
})

it('gives every action an id of its own, also for projects named alike or like a command', () => {
  // The Window menu mixes projects with commands, so its projects are keyed by name and a repeated
  // name gets a suffix. Recent Projects holds nothing but projects, so there the position is the
  // key.
  const openRepositories = [project('a', 'Shop'), project('b', 'Shop'), project('c', 'Next Tab')]
  const recent = [project('a', 'Shop'), project('b', 'Shop')]
  const options = { ...running, openRepositories }
  const { template, actionMap } = serializeMenuTemplate(
    buildApplicationMenuTemplate(actions, 'in-window', recent, options),
  )

  ran.length = 0
  for (const action of actionMap.values()) action()
  // A Map keeps insertion order and each action notes one call, so the entry at an index of `ran`
  // belongs to the id at that index.
  expect(Object.fromEntries([...actionMap.keys()].map((id, index) => [id, ran[index]]))).toEqual({
    'file.new-project': 'newWindow',
    'file.open-project': 'openProject',
    'file.recent-projects.0': 'openRepository a',
    'file.recent-projects.1': 'openRepository b',
    'file.close-window': 'closeWindow',
    'file.about-ivra': 'openAbout',
    'file.settings': 'openSettings',
    'file.quit': 'quit',
    'view.console': 'openConsole',
    'window.next-tab': 'nextTab',
    'window.previous-tab': 'prevTab',
    'window.shop': 'focusRepository a',
    'window.shop-2': 'focusRepository b',
    'window.next-tab-2': 'focusRepository c',
    'help.ask-ivra': 'openHelp',
    'help.check-for-updates': 'checkForUpdates',
    'help.privacy-policy': 'openPrivacyPolicy',
    'help.license-agreement': 'openLicenseAgreement',
  })
  expect(template.slice(0, 3)).toEqual([
    { kind: 'brand' },
    expect.objectContaining({ label: 'File' }),
    expect.objectContaining({ label: 'Edit' }),
  ])
  // With the brand at 0, Window is at index 4. Minimize has a role and no click, so it gets no
  // action id, unlike Next Tab.
  expect(template[4]?.submenu?.slice(0, 3)).toEqual([
    { label: 'Minimize', role: 'minimize' },
    { type: 'separator' },
    { label: 'Next Tab', accelerator: 'Ctrl+Tab', enabled: true, actionId: 'window.next-tab' },
  ])
})

/** Shortcuts that no menu shows: two for tabs on macOS, then those that pages handle themselves. */
const otherShortcuts = [
  ...['CmdOrCtrl+Shift+]', 'CmdOrCtrl+Shift+['],
  ...['CmdOrCtrl+O', 'CmdOrCtrl+/', 'CmdOrCtrl+ArrowDown', 'Ctrl+Shift+C', 'Ctrl+Shift+V'],
]

it.each([
  ['linux', 'in-window'],
  ['darwin', 'in-window'],
  ['darwin', 'mac-menu-bar'],
] as const)('gives every shortcut a key of its own on %s with the menu %s', (platform, layout) => {
  const menu = buildApplicationMenuTemplate(actions, layout, [], { ...running, isDev: true })
  // An item with the role `editMenu` gets its keys from the serializer, so that role is serialized
  // alone to collect them.
  const editMenu = serializeMenuTemplate([{ role: 'editMenu' }]).template
  const shortcuts = [...acceleratorsOf([...menu, ...editMenu]), ...otherShortcuts]

  // Removing by index takes out one occurrence. If a shortcut is listed twice, its twin stays
  // among the others and both are reported.
  const taken = shortcuts.filter((shortcut, index) => {
    const others = shortcuts.toSpliced(index, 1)
    const rules = { initialized: true, bindings: { nextTab: [], prevTab: [], closeTab: [] }, menu: others }
    return createShortcutMatcher(rules, platform)({ type: 'keyDown', ...parseAccelerator(shortcut, platform) })
  })
  expect(taken, 'These shortcuts have a key that another one has').toEqual([])
})

function acceleratorsOf(items: TemplateItem[]): string[] {
  return items.flatMap(({ accelerator, submenu = [] }) => [
    ...(accelerator ? [accelerator] : []),
    ...acceleratorsOf(submenu),
  ])
}

describe('the running menu', () => {
  function start(answers: Partial<DesktopShell> = {}) {
    const installed = vi.fn<DesktopShell['setApplicationMenu']>()
    const test = createTestShell({ setApplicationMenu: installed, ...answers })
    const { shell, endpoint, windowManager } = test
    const progress: StartupProgress = {
      initialized: false,
      firstProjectOpened: false,
      showProjectPicker: false,
      pendingDirectories: new Map(),
    }
    const registry = new ServiceRegistry()
    type Project = { name: string; directoryPath?: string; isOpen?: boolean; lastOpenedAt?: string }
    // Each request for the list adds the function that answers it, so `lists[0]` belongs to the
    // first request, which stays pending until that function is called.
    const lists: ((projects: Project[]) => void)[] = []
    registerService(registry, RepositoryWindowService, {
      listRepositories: () =>
        new Promise((resolve) => {
          lists.push((repositories) => resolve(create(ListRepositoriesResponseSchema, { repositories })))
        }),
    })
    const { rebuildMenu } = createApplicationMenu({
      ...{ shell, endpoint, registry, windowManager, progress },
      shortcuts: createShortcuts(endpoint),
      log() {},
      platform: 'linux',
      showStartupWindow: () => void windowManager.open('/startup'),
      openProjectWindow() {},
      checkForUpdates() {},
    })
    const drawn = () => test.told('menu.onTemplateChanged').map(([, , template]) => template as MenuTemplateItem[])
    return { ...test, progress, lists, rebuildMenu, installed, drawn }
  }

  it('shows the projects of the latest list, whichever comes first, and keeps the menu when a list fails', async () => {
    const { windowManager, progress, lists, rebuildMenu, installed, drawn } = start()
    windowManager.open('/repository/1')
    progress.initialized = true
    // Both requests are out before either is answered. The second is answered first, and the empty
    // answer to the first then comes too late to replace it, so one drawing is expected, not two.
    const slow = rebuildMenu()
    const fast = rebuildMenu()
    // A and B have the same time and are given in reverse, so the name decides. 'Never' has no
    // time and is not among the recent ones. The two called 'App' are told apart by their
    // directories.
    lists[1]?.([
      { name: 'Older', lastOpenedAt: '2026-01-01' },
      { name: 'B', lastOpenedAt: '2026-02-02', isOpen: true },
      { name: 'Never' },
      { name: 'A', lastOpenedAt: '2026-02-02' },
      { name: 'App', directoryPath: '/new/app', lastOpenedAt: '2025-02-02' },
      { name: 'App', directoryPath: '/old/app', lastOpenedAt: '2025-01-01' },
    ])
    await fast
    lists[0]?.([])
    await slow

    expect(drawn()).toHaveLength(1)
    // The gaps skip the brand, Edit and View. Index 2 of File is Recent Projects.
    const [, file, , , window] = drawn()[0] ?? []
    const recent = ['A', 'B', 'Older', 'App (/new/app)', 'App (/old/app)']
    expect(file?.submenu?.[2]?.submenu?.map(({ label }) => label)).toEqual(recent)
    expect(window?.submenu?.at(-1)).toEqual({ label: 'B', actionId: 'window.b' })
    // The one for the start, then the rebuilt one, both without the brand marker.
    expect(installed.mock.calls.map(([menu]) => menu[0]?.label)).toEqual(['File', 'File'])
  })

  it('opens a chosen directory in the start-up window, which is told now or finds it when it loads', async () => {
    const { windowManager, progress, lists, rebuildMenu, command, told } = start({
      chooseDirectory: async () => '/chosen',
    })
    const asking = windowManager.open('/repository/1')
    progress.initialized = true
    const rebuilt = rebuildMenu()
    lists[0]?.([])
    await rebuilt

    command(asking, 'menu.execute', 'file.open-project')
    await vi.waitFor(() => expect(progress.pendingDirectories.size).toBe(1))
    const startup = windowManager.get('/startup')
    // This choice opens the start-up window, so the directory is kept under that window's id for
    // it to find, and nothing is pushed.
    expect([...progress.pendingDirectories]).toEqual([[startup?.id, '/chosen']])
    expect(progress.showProjectPicker).toBe(true)
    expect(told('startup.onOpenDirectory')).toEqual([])

    // Now the window exists and is told directly. The unknown id adds no message, and the entry
    // from the first choice remains.
    command(asking, 'menu.execute', 'file.open-project')
    command(asking, 'menu.execute', 'file.unknown')
    await vi.waitFor(() =>
      expect(told('startup.onOpenDirectory')).toEqual([[startup?.id, 'startup.onOpenDirectory', '/chosen']]),
    )
    expect(progress.pendingDirectories.size).toBe(1)
  })
})
