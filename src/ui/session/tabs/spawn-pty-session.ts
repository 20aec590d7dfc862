import type { PtySpawnRequest } from '@shared/terminals'
import { clearStoredStatus, statusText } from './status-line'
import { findTab, patchTab } from './tabs-store'

/** Starts the terminal process of a tab or sub-tab. */
export async function spawnPtySession(request: PtySpawnRequest): Promise<void> {
  WindowBridge.terminal.spawn({ ...request, env: { COLORFGBG: describeColors(), ...request.env } })
  // Sub-tabs have no status.
  if (!findTab(request.tabId)) return
  patchTab(request.tabId, { lastStatusUpdate: statusText({ message: 'Session starting', reason: 'session_starting' }) })
  clearStoredStatus(request.tabId)
}

/**
 * Tells programs whether the background is light. They can also ask the terminal, but it answers only while it is shown,
 * and an agent often starts before.
 */
const describeColors = () => (document.documentElement.dataset.mantineColorScheme === 'light' ? '0;15' : '15;0')
