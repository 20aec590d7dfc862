import { parseStatusUpdate, type StatusReason, type TabStatus } from '@shared/tab-status'
import { tabCalls } from './tab-records'
import { findTab, patchTab } from './tabs-store'

/** Clears the tab's status line if it was set for this reason. */
export function clearStatus(tabId: string, reason: StatusReason): void {
  const isShown = parseStatusUpdate(findTab(tabId)?.lastStatusUpdate)?.reason === reason
  if (isShown) patchTab(tabId, { lastStatusUpdate: '' })
}

/** A value for a tab's `lastStatusUpdate`, stamped with the current time. */
export function statusText({ updatedAt = new Date().toISOString(), ...status }: TabStatus): string {
  return JSON.stringify({ ...status, updatedAt })
}

/** The status of the tab's former session would otherwise show beside its new issue after a reload. */
export function clearStoredStatus(tabId: string): void {
  tabCalls.updateTabStatus({ tabId, statusJson: '{}' }).catch(() => {})
}
