import { type AskedRun, unstartedRunOf } from '@shared/launch-params'
import type { AgentTab } from '@ui/project'
import { createFailureMessage, createUserMessage, setMessages } from '../conversation'
import { findTab, launchParamsOf, storeLaunchParams } from '../tabs'

/** The task stays with the tab, whose chat offers to try again. */
export function recordFailedStart(tabId: string, failure: string): void {
  const tab = findTab(tabId)
  const { run, ...params } = tab ? launchParamsOf(tab) : {}
  if (run) void storeLaunchParams(tabId, { ...params, run: { ...run, state: 'failed', failure } })
}

export function failureOf(tabId: string): string {
  return unstartedRunOf(findTab(tabId)?.launchParams)?.failure ?? 'The agent did not start.'
}

export function hasFailedToStart({ launchParams, session }: AgentTab): boolean {
  return !session && unstartedRunOf(launchParams)?.state === 'failed'
}

/** Restores the chat of a start that failed before the page was reloaded. */
export function showFailedStart(tabId: string, { text = '', attachments, failure }: AskedRun): void {
  const typed = text || attachments?.length ? [createUserMessage(text, attachments)] : []
  setMessages(tabId, [...typed, createFailureMessage('error', `Failed to start session: ${failure}`)])
}
