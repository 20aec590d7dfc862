import { parseStatusUpdate, type TabStatus } from '@shared/tab-status'
import type { PtySpawnRequest } from '@shared/terminals'
import { tabCalls } from './tab-records'
import { findTab, patchTab } from './tabs-store'

const STARTING = 'Session starting'

/** The terminal's agent has shown itself. */
export function clearStartingStatus(tabId: string): void {
  const isShown = parseStatusUpdate(findTab(tabId)?.lastStatusUpdate)?.message === STARTING
  if (isShown) patchTab(tabId, { lastStatusUpdate: '' })
}

/** Starts the terminal process of a tab or sub-tab. */
export async function spawnPtySession(request: PtySpawnRequest): Promise<void> {
  WindowBridge.terminal.spawn({ ...request, env: { COLORFGBG: describeColors(), ...request.env } })
  // Sub-tabs have no status.
  if (!findTab(request.tabId)) return
  patchTab(request.tabId, { lastStatusUpdate: statusText({ message: STARTING }) })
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

/** A value for a tab's `lastStatusUpdate`, stamped with the current time. */
export function statusText({ updatedAt = new Date().toISOString(), ...status }: TabStatus): string {
  return JSON.stringify({ ...status, updatedAt })
}
