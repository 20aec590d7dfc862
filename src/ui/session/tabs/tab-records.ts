import type { MessageInitShape } from '@bufbuild/protobuf'
import { RepositoryWindowService, type UpdateTabRequestSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type AgentTab, useBoardStore } from '@ui/project'
import { callsOf } from '@ui/shell'
import { findTab, patchTab } from './tabs-store'

/** The main process's record of this project's tabs. */
export const tabCalls = callsOf(RepositoryWindowService)

type StoredFields = Omit<MessageInitShape<typeof UpdateTabRequestSchema>, 'tabId' | '$typeName' | '$unknown'>

/** Stores fields of a tab without touching the window's list. Never fails. */
export async function storeTab(tabId: string, fields: StoredFields): Promise<void> {
  await tabCalls.updateTab({ ...fields, tabId }).catch(() => {})
}

/** Changes fields in the window at once and stores them. The change stays when storing fails. */
export function updateTab(tabId: string, fields: StoredFields & Partial<AgentTab>): Promise<void> {
  patchTab(tabId, fields)
  return storeTab(tabId, fields)
}

/** Frees a tab for its next issue, in the window and in its record. Its chat and pull request stay. Never fails. */
export async function clearDispatchAndSession(tabId: string): Promise<void> {
  const issue = findTab(tabId)?.dispatchedIssueNumber
  if (issue) useBoardStore.getState().removeWorkerInflight(issue)
  patchTab(tabId, {
    session: undefined,
    sessionId: undefined,
    launchParams: undefined,
    dispatchedIssueNumber: '',
    dispatchedIssueTitle: '',
  })
  await tabCalls.clearDispatchAndSession({ tabId }).catch(() => {})
}

/** Without a session id the stored one is cleared. */
export async function updateTabSessionId(tabId: string, sessionId?: string): Promise<void> {
  // An empty text would be stored, and the tab never count as idle again.
  await tabCalls.updateTabSessionId({ tabId, ...(sessionId && { sessionId }) })
}

/** Clears the dispatch of every tab whose agent has not picked its issue up yet. */
export async function clearAllInflightDispatches(): Promise<void> {
  const marks = [...useBoardStore.getState().workerInflight.values()]
  const tabIds = new Set(marks.flatMap(({ tabId, handOver }) => (tabId && !handOver ? tabId : [])))
  // A tab that is gone by now must not keep the window from closing.
  await Promise.allSettled([...tabIds].map((tabId) => tabCalls.clearDispatchAndSession({ tabId })))
}
