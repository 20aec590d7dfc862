import { withDirectoryPickerDefaults } from '@main/core/environment/directory-picker'
import { logger } from '@main/core/logging/logger'
import { offerDirectory } from '@main/core/startup/offer-directory'
import { openLegalDocument } from '@main/core/windows/legal-document'
import type { ApplicationMenuNeeds } from './application-menu'
import type { MenuActions } from './menu-template'

type MenuActionNeeds = Pick<
  ApplicationMenuNeeds,
  | 'shell'
  | 'endpoint'
  | 'windowManager'
  | 'progress'
  | 'showStartupWindow'
  | 'openProjectWindow'
  | 'checkForUpdates'
  | 'missingPages'
> &
  Pick<MenuActions, 'toggleDevMenuBarOverride' | 'toggleDebugPanel'>

/** What the menu's items do. Whatever concerns "the window" does nothing while none has the focus. */
export function createMenuActions(needs: MenuActionNeeds): MenuActions {
  const { shell, endpoint, windowManager, progress } = needs

  const open = (route: string, width: number, height: number, title?: string) =>
    void windowManager.open(route, width, height, undefined, undefined, title)

  const pageOf = (...[route, ...place]: Parameters<typeof open>) =>
    needs.missingPages.includes(route) ? undefined : () => open(route, ...place)

  function showProjectPicker(): void {
    progress.showProjectPicker = true
    needs.showStartupWindow()
  }

  async function openProject(): Promise<void> {
    const directory = await shell.chooseDirectory(withDirectoryPickerDefaults({}))
    if (directory) offerDirectory(directory, needs)
  }

  return {
    openAbout: () => open('/about', 628, 388),
    openSettings: pageOf('/settings', 800, 500),
    newWindow: showProjectPicker,
    openProject: () => logFailure(openProject()),
    openRepository: needs.openProjectWindow,
    focusRepository: needs.openProjectWindow,
    openConsole: () => open('/console', 900, 500),
    openHelp: pageOf('/help', 900, 600, 'Ivra Help'),
    openPrivacyPolicy: () => openLegalDocument(windowManager, 'privacy'),
    openLicenseAgreement: () => openLegalDocument(windowManager, 'terms'),
    openProductDemo: () => open('/product-demo', 800, 495, 'Product Demo'),
    closeWindow: () => shell.focusedWindow()?.close(),
    nextTab: () => switchTab('next'),
    prevTab: () => switchTab('prev'),
    toggleDevTools() {
      if (!shell.isPackaged) shell.focusedWindow()?.toggleDevTools()
    },
    dismissTour() {
      const window = shell.focusedWindow()
      if (window) endpoint.push(window, 'onDismissTour')
    },
    checkForUpdates: needs.checkForUpdates,
    toggleDevMenuBarOverride: needs.toggleDevMenuBarOverride,
    toggleDebugPanel: needs.toggleDebugPanel,
  }

  function switchTab(direction: 'next' | 'prev'): void {
    const window = shell.focusedWindow()
    if (window) endpoint.push(window, 'onTabSwitch', direction)
  }
}

function logFailure(work: Promise<void>): void {
  work.catch((error) => logger.error('menu', 'action', 'A menu action failed', error))
}
