import type { WindowBridge as Bridge } from '@shared/window-bridge/members'

declare global {
  /** The page's only way to the main process. */
  var WindowBridge: Bridge
}
