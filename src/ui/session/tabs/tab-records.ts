import type { MessageInitShape } from '@bufbuild/protobuf'
import { RepositoryWindowService, type UpdateTabRequestSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { AgentTab } from '@ui/project'
import { callsOf } from '@ui/shell'
import { patchTab } from './tabs-store'

/** The main process's record of this project's tabs. */
export const tabCalls = callsOf(RepositoryWindowService)

type StoredFields = Omit<MessageInitShape<typeof UpdateTabRequestSchema>, 'tabId' | '$typeName' | '$unknown'>

/** Reads a tab's stored record. The main process has no call for one tab, but answers every update with the record. */
export async function readTabRecord(tabId: string) {
  return (await tabCalls.updateTab({ tabId })).tab
}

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
