import { parseStatusUpdate, type StatusReason, type TabStatus } from '@shared/tab-status'
import type { PtySpawnRequest } from '@shared/terminals'
import { tabCalls } from './tab-records'
import { findTab, patchTab } from './tabs-store'

/** Starts the terminal process of a tab or sub-tab. */
export async function spawnPtySession(request: PtySpawnRequest): Promise<void> {
  WindowBridge.terminal.spawn({ ...request, env: { COLORFGBG: describeColors(), ...request.env } })
  // Sub-tabs have no status.
  if (!findTab(request.tabId)) return
  patchTab(request.tabId, { lastStatusUpdate: statusText({ message: 'Session starting', reason: 'session_starting' }) })
  clearStoredStatus(request.tabId)
}

/** The status of the tab's former session would otherwise show beside its new issue after a reload. */
export function clearStoredStatus(tabId: string): void {
  tabCalls.updateTabStatus({ tabId, statusJson: '{}' }).catch(() => {})
}

/**
 * Tells programs whether the background is light. They can also ask the terminal, but it answers only while it is shown,
 * and an agent often starts before.
 */
const describeColors = () => (document.documentElement.dataset.mantineColorScheme === 'light' ? '0;15' : '15;0')

/** Clears the tab's status line if it was set for this reason. */
export function clearStatus(tabId: string, reason: StatusReason): void {
  const isShown = parseStatusUpdate(findTab(tabId)?.lastStatusUpdate)?.reason === reason
  if (isShown) patchTab(tabId, { lastStatusUpdate: '' })
}

/** A value for a tab's `lastStatusUpdate`, stamped with the current time. */
export function statusText({ updatedAt = new Date().toISOString(), ...status }: TabStatus): string {
  return JSON.stringify({ ...status, updatedAt })
}
