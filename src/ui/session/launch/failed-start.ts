import { type AskedRun, unstartedRunOf } from '@shared/launch-params'
import type { AgentTab } from '@ui/project'
import { createFailureMessage, createIvraMessage, createUserMessage, setMessages } from '../conversation'
import { findTab, launchParamsOf, storeLaunchParams } from '../tabs'

/** The task stays with the tab, whose chat offers to try again. */
export function recordFailedStart(tabId: string, failure?: string): void {
  const tab = findTab(tabId)
  const { run, ...params } = tab ? launchParamsOf(tab) : {}
  if (run) void storeLaunchParams(tabId, { ...params, run: { ...run, state: 'failed', failure } })
}

/** The user has chosen to do something else first. Left as "asked", the task would begin anew with each reload. */
export const postponeTask = (tabId: string) => recordFailedStart(tabId)

export function failureOf(tabId: string): string {
  return unstartedRunOf(findTab(tabId)?.launchParams)?.failure ?? 'The agent did not start.'
}

export function hasFailedToStart({ launchParams, session }: AgentTab): boolean {
  return !session && unstartedRunOf(launchParams)?.state === 'failed'
}

/** Restores the chat of a start that failed before the page was reloaded. */
export function showFailedStart(tabId: string, { text = '', attachments, failure }: AskedRun): void {
  const typed = text || attachments?.length ? [createUserMessage(text, attachments)] : []
  const reason = failure
    ? createFailureMessage('error', `Failed to start session: ${failure}`)
    : createIvraMessage('You chose to do something else first. Press Retry to go on with this task.', 'info')
  setMessages(tabId, [...typed, reason])
}
