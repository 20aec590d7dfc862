import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type AgentTab, useBoardStore } from '@ui/project'
import { callsOf } from '@ui/shell'

const calls = callsOf(RepositoryWindowService)

/** The tabs with this one in them, whose record never takes away what an older one knows of a live session. */
export function upsertTab(tabs: AgentTab[], tab: AgentTab): AgentTab[] {
  const index = tabs.findIndex(({ id }) => id === tab.id)
  const before = tabs[index]
  if (!before) return [...tabs, tab]
  const { session = tab.session, pullRequest = tab.pullRequest } = before
  const isCompleted = before.isCompleted || tab.isCompleted
  return tabs.with(index, { ...before, ...tab, session, pullRequest, isCompleted })
}

/** Without a session id the stored one is cleared. */
export async function updateTabSessionId(tabId: string, sessionId?: string): Promise<void> {
  // An empty text would be stored, and the tab never count as idle again.
  await calls.updateTabSessionId({ tabId, ...(sessionId && { sessionId }) })
}

/** Takes back what was given to tabs whose sessions have not started on it. */
export async function clearAllInflightDispatches(): Promise<void> {
  const marks = [...useBoardStore.getState().workerInflight.values()]
  const tabIds = new Set(marks.flatMap(({ tabId, handOver }) => (tabId && !handOver ? tabId : [])))
  // A tab that is gone by now must not keep the window from closing.
  await Promise.allSettled([...tabIds].map((tabId) => calls.clearDispatchAndSession({ tabId })))
}
