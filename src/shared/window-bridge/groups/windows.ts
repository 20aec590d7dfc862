import { command, request, subscription, value } from '../member'

interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export const windowMembers = {
  openRepositoryWindow: request<[repositoryId: string, bounds?: Partial<Bounds>, trackerPreference?: string]>(),
  showStartupWindow: request(),
  openSettings: request<[tab?: string, repositoryId?: string, section?: string]>(),
  openConsole: request(),
  openHelp: request<[query?: string]>(),
  openLegalDocument: request<[document: string]>(),
  getWindowBounds: request<[], Bounds>(),
  setWindowTitle: command<[title: string]>(),

  'windowControls.minimize': command(),
  /** Maximises the window, or restores it when it is maximised. */
  'windowControls.maximize': command(),
  'windowControls.close': command(),
  'windowControls.isMaximized': request<[], boolean>(),
  'windowControls.onMaximizeChange': subscription<[maximized: boolean]>(),
  /** The window has the system's own title bar, so the page draws no second set of buttons. */
  'windowControls.systemFrame': value<boolean>(),

  // The main process holds the quit or the close back until the page has answered.
  onQuitConfirm: subscription(),
  confirmQuit: command(),
  cancelQuit: command(),
  onCloseWindowConfirm: subscription(),
  confirmCloseWindow: command(),
  cancelCloseWindow: command(),

  onActivateTab: subscription<[tabId: string]>(),
  onTabSwitch: subscription<[direction: 'next' | 'prev']>(),
  onTabFocusIndex: subscription<[index: number]>(),
  onNewAgent: subscription(),
  onTabClose: subscription(),
}
