/*
 * Turns actions, recent projects and options into a plain menu template, with no state and no
 * calls of its own besides formatting times. The items common to both layouts are made first and
 * then arranged either for the macOS menu bar or for a bar inside the window. Check marks and
 * enabled states are fixed when the template is built, so a change in the options shows only after
 * another build.
 */
import type { MenuItem } from '@main/desktop/shell'

/** An item as the builder makes it. The brand marker is for the menu bar that pages draw; the shell gets none. */
export interface TemplateItem extends MenuItem {
  kind?: 'brand'
}

/**
 * Items pass most of these on as bare functions, so an implementation must not rely on `this`.
 */
export interface MenuActions {
  openAbout(): void
  openSettings(): void
  newWindow(): void
  openProject(): void
  openRepository(id: string): void
  focusRepository(id: string): void
  openConsole(): void
  openHelp(): void
  openPrivacyPolicy(): void
  openLicenseAgreement(): void
  openProductDemo(): void
  closeWindow(): void
  quit(): void
  nextTab(): void
  prevTab(): void
  toggleDevTools(): void
  startProductTour(): void
  dismissTour(): void
  toggleDemoSidebar(): void
  checkForUpdates(): void
  toggleDevMenuBarOverride(): void
  toggleDebugPanel(): void
}

/**
 * Any object with these fields will do; the application menu passes repositories as they are.
 */
export interface RecentProject {
  id: string
  name: string
  directoryPath: string
  lastOpenedAt: string
}

/**
 * A snapshot for one build. The lists and flags are read during the build and not kept for the
 * clicks.
 */
export interface MenuOptions {
  isInitialized: boolean
  /** Whether a project's window is open. */
  hasCloseableWindow: boolean
  isDev: boolean
  openRepositories: { id: string; name: string }[]
  devMenuBarOverride: boolean
  devPanelVisible: boolean
}

/** The system's menu bar of macOS has an order and roles of its own. */
export type MenuLayout = 'mac-menu-bar' | 'in-window'

/**
 * One object stands at every separator's place, in every template, so it must not be changed after
 * the build.
 */
const separator: TemplateItem = { type: 'separator' }

/**
 * The order of the returned items is the order on screen. Items without `whenInitialized`, such as
 * About, the update check and the legal texts, stay usable during the start.
 */
export function buildApplicationMenuTemplate(
  actions: MenuActions,
  layout: MenuLayout,
  recentProjects: RecentProject[],
  options: MenuOptions,
): TemplateItem[] {
  const isMac = layout === 'mac-menu-bar'
  const { isDev, hasCloseableWindow } = options
  // Spread into an item to grey it out until the start is done: with `isInitialized` false it adds
  // `enabled: false`.
  const whenInitialized = { enabled: options.isInitialized }

  const about = { label: 'About Ivra', click: actions.openAbout }
  const checkForUpdates = { label: 'Check for Updates…', click: actions.checkForUpdates }
  const legal = [
    { label: 'Privacy Policy', click: actions.openPrivacyPolicy },
    { label: 'License Agreement', click: actions.openLicenseAgreement },
  ]
  const file: TemplateItem[] = [
    { label: 'New Project', accelerator: 'CmdOrCtrl+Shift+N', click: actions.newWindow, ...whenInitialized },
    { label: 'Open Project…', accelerator: 'CmdOrCtrl+Shift+O', click: actions.openProject, ...whenInitialized },
    { label: 'Recent Projects', submenu: recentItems(actions, isMac, recentProjects), ...whenInitialized },
    separator,
    {
      label: 'Close Window',
      accelerator: 'CmdOrCtrl+W',
      registerAccelerator: false,
      click: actions.closeWindow,
      enabled: options.isInitialized && hasCloseableWindow,
    },
  ]
  // The console is the only view entry outside development, so the separator is pushed together
  // with the developer tools and does not end the menu by itself.
  const view: TemplateItem[] = [
    { label: 'Console', accelerator: 'CmdOrCtrl+Shift+J', click: actions.openConsole, ...whenInitialized },
  ]
  if (isDev) {
    const toggle = { label: 'Toggle Developer Tools', accelerator: 'CmdOrCtrl+Shift+I', click: actions.toggleDevTools }
    view.push(separator, toggle)
  }
  // The keys themselves are those of the settings.
  const switchTab = { registerAccelerator: false, enabled: hasCloseableWindow }
  // Tabs exist only in project windows, so these follow `hasCloseableWindow` and need no check of
  // the start.
  const tabs: TemplateItem[] = [
    { label: 'Next Tab', accelerator: 'Ctrl+Tab', click: actions.nextTab, ...switchTab },
    { label: 'Previous Tab', accelerator: 'Ctrl+Shift+Tab', click: actions.prevTab, ...switchTab },
  ]
  const projects: TemplateItem[] = options.openRepositories.map(({ id, name }) => ({
    label: name,
    // Each click keeps its own project id, so projects with equal labels still lead to the right
    // window.
    click: () => actions.focusRepository(id),
  }))
  // The separator comes only with projects; otherwise the Window menu would end in a bare line.
  const openProjects = projects.length > 0 ? [separator, ...projects] : []
  const minimize = { label: 'Minimize', role: 'minimize' }
  const ask = { label: 'Ask Ivra', click: actions.openHelp, ...whenInitialized }
  // An empty list rather than a disabled item: spread into the menu bar, it leaves no trace in
  // packaged builds.
  const development = isDev ? [{ label: 'Development Build', submenu: developmentItems(actions, options) }] : []

  // On macOS the application menu takes About, the update check, Settings and Quit. Elsewhere File
  // holds About, Settings and Quit, and the update check moves to Help.
  if (isMac) {
    // Only this layout gives Settings a key; the other one lists it without.
    const settings = { label: 'Settings…', accelerator: 'CmdOrCtrl+,', click: actions.openSettings }
    return [
      {
        role: 'appMenu',
        submenu: [about, checkForUpdates, separator, { ...settings, ...whenInitialized }, separator, { role: 'quit' }],
      },
      { label: 'File', submenu: file },
      { role: 'editMenu' },
      { label: 'View', submenu: view },
      {
        label: 'Window',
        submenu: [minimize, { role: 'zoom' }, separator, ...tabs, separator, { role: 'front' }, ...openProjects],
      },
      { label: 'Help', submenu: [ask, separator, ...legal] },
      ...development,
    ]
  }

  const settings = { label: 'Settings', click: actions.openSettings, ...whenInitialized }
  return [
    { kind: 'brand' },
    {
      label: 'File',
      submenu: [
        ...file,
        separator,
        about,
        settings,
        separator,
        { label: 'Quit', accelerator: 'CmdOrCtrl+Q', click: actions.quit },
      ],
    },
    { role: 'editMenu' },
    { label: 'View', submenu: view },
    { label: 'Window', submenu: [minimize, separator, ...tabs, ...openProjects] },
    { label: 'Help', submenu: [ask, separator, checkForUpdates, separator, ...legal] },
    ...development,
  ]
}

function recentItems(actions: MenuActions, isMac: boolean, projects: RecentProject[]): TemplateItem[] {
  // A disabled line keeps the submenu from being empty, which is the case at the first install,
  // when no projects have been passed yet.
  if (projects.length === 0) return [{ label: 'No Recent Projects', enabled: false }]
  return projects.map(({ id, name, directoryPath, lastOpenedAt }) => ({
    label: name,
    // The path and the time are added for the macOS bar only. Spreading `false` or an empty string
    // adds no fields, so an item without a time simply has no tool tip.
    click: () => actions.openRepository(id),
    ...(isMac && {
      sublabel: directoryPath,
      ...(lastOpenedAt && { toolTip: `Last opened: ${formatTime(lastOpenedAt)}` }),
    }),
  }))
}

/**
 * The check marks repeat the options of this build. A click does not change them here; the action
 * has to flip its switch and cause a rebuild.
 */
function developmentItems(actions: MenuActions, options: MenuOptions): TemplateItem[] {
  return [
    { label: 'Product Demo', click: actions.openProductDemo },
    { label: 'Start Product Tour', click: actions.startProductTour },
    { label: 'Dismiss Product Tour', click: actions.dismissTour },
    { label: 'Toggle Activity Feed', click: actions.toggleDemoSidebar },
    separator,
    {
      label: 'Show Windows Menu Bar',
      checked: options.devMenuBarOverride,
      click: actions.toggleDevMenuBarOverride,
    },
    { label: 'Show Debug Panel', checked: options.devPanelVisible, click: actions.toggleDebugPanel },
  ]
}

/**
 * Uses the locale and time zone of the process: 2026-04-24T09:30:00.000Z reads 'Apr 24, 2026, 9:30
 * AM' in US English at UTC. Text that is no date gives 'Invalid Date' and does not throw.
 */
function formatTime(time: string): string {
  return new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
}
