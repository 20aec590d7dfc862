/*
 * Supplies the function behind each menu item. Most of them open a window or push a message to the
 * focused one, and the rest are passed through from the caller. Menu clicks await nothing, so work
 * that can fail later has its error logged here.
 */
import { withDirectoryPickerDefaults } from '@main/core/environment/directory-picker'
import { logger } from '@main/core/logging/logger'
import { offerDirectory } from '@main/core/startup/offer-directory'
import { openConsole, openHelp, openLegalDocument, openSettings } from '@main/core/windows/secondary-windows'
import type { ApplicationMenuNeeds } from './application-menu'
import type { MenuActions } from './menu-template'

/**
 * The two toggles come from the application menu, which holds their state. Its needs are imported
 * as a type only, so the two modules do not load each other in a circle.
 */
type MenuActionNeeds = Pick<
  ApplicationMenuNeeds,
  'shell' | 'endpoint' | 'windowManager' | 'progress' | 'showStartupWindow' | 'openProjectWindow' | 'checkForUpdates'
> &
  Pick<MenuActions, 'toggleDevMenuBarOverride' | 'toggleDebugPanel'>

/** The menu items' actions. Those for "the window" do nothing while no window has the focus. */
export function createMenuActions(needs: MenuActionNeeds): MenuActions {
  const { shell, endpoint, windowManager, progress } = needs

  function showProjectPicker(): void {
    // Set first, so the flag is already true when the start-up window is shown.
    progress.showProjectPicker = true
    needs.showStartupWindow()
  }

  async function openProject(): Promise<void> {
    const directory = await shell.chooseDirectory(withDirectoryPickerDefaults({}))
    // Without a chosen directory, as after a cancelled dialog, nothing happens.
    if (directory) offerDirectory(directory, needs)
  }

  return {
    openAbout: () => void windowManager.open('/about', { width: 628, height: 388 }),
    openSettings: () => openSettings(windowManager),
    newWindow: showProjectPicker,
    // `openProject` returns a promise that the menu ignores; without the catch a failure would be
    // an unhandled rejection.
    openProject: () => logFailure(openProject()),
    openRepository: needs.openProjectWindow,
    focusRepository: needs.openProjectWindow,
    openConsole: () => openConsole(windowManager),
    openHelp: () => openHelp(windowManager),
    openPrivacyPolicy: () => openLegalDocument(windowManager, 'privacy'),
    openLicenseAgreement: () => openLegalDocument(windowManager, 'terms'),
    openProductDemo: () => void windowManager.open('/product-demo', { width: 800, height: 495, title: 'Product Demo' }),
    closeWindow: () => shell.focusedWindow()?.close(),
    quit: () => shell.quit(),
    nextTab: () => switchTab('next'),
    prevTab: () => switchTab('prev'),
    toggleDevTools() {
      // The template leaves this item out of packaged builds, and the action holds to the same
      // rule by itself.
      if (!shell.isPackaged) shell.focusedWindow()?.toggleDevTools()
    },
    startProductTour: () => tellFocusedWindow('onStartProductTour'),
    dismissTour: () => tellFocusedWindow('onDismissTour'),
    toggleDemoSidebar: () => tellFocusedWindow('onToggleDemoSidebar'),
    checkForUpdates: needs.checkForUpdates,
    toggleDevMenuBarOverride: needs.toggleDevMenuBarOverride,
    toggleDebugPanel: needs.toggleDebugPanel,
  }

  // The union admits just the messages that are pushed without a value; switching tabs sends a
  // direction and has its own function.
  function tellFocusedWindow(member: 'onStartProductTour' | 'onDismissTour' | 'onToggleDemoSidebar'): void {
    const window = shell.focusedWindow()
    if (window) endpoint.push(window, member)
  }

  function switchTab(direction: 'next' | 'prev'): void {
    // The focus is looked up at each click, since it may have moved since the menu was built.
    const window = shell.focusedWindow()
    if (window) endpoint.push(window, 'onTabSwitch', direction)
  }
}

/**
 * Takes over the promise: the error ends in the log and the user sees nothing of it.
 */
function logFailure(work: Promise<void>): void {
  work.catch((error) => logger.error('menu', 'action', 'A menu action failed', error))
}
