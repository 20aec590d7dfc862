import { errorMessageOf } from '@shared/error-message'
import { fetchBoardItems, groupsByStatus, setIssueStatusOptimistic, useBoardStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import { log, useTabs } from '../tabs'

const REASON = 'The tracker could not be changed. View → Console shows why.'

/** Queues an issue or epic for agents. Does nothing until the window's earlier sessions are resumed. */
export async function dispatchIssue(issueNumber: number, title: string, role: string): Promise<void> {
  if (!useTabs.getState().resumePhaseComplete) return
  const { addQueueing, removeQueueing } = useBoardStore.getState()
  addQueueing(String(issueNumber))
  try {
    await moveIntoColumn(issueNumber)
    const { success, reason = REASON } = await WindowBridge.dispatch.requestDispatch({ issueNumber, title, role })
    if (!success) throw new Error(reason)
    // No event announces the new label, and the dispatcher knows the board only from this window.
    await fetchBoardItems('dispatch')
  } finally {
    removeQueueing(String(issueNumber))
  }
}

/** Agents take no issue from a status that no column has. Such an issue is shown in the first column. */
async function moveIntoColumn(issueNumber: number): Promise<void> {
  const { items, queueGroups } = useBoardStore.getState()
  const item = items.find(({ number }) => number === issueNumber)
  const [status] = queueGroups.find(({ key }) => key === 'worker')?.statusNames ?? []
  if (item && status && !groupsByStatus(queueGroups).has(item.status)) {
    await setIssueStatusOptimistic(String(issueNumber), status)
  }
}

export async function unqueueIssue(issueNumber: number): Promise<void> {
  const { addUnqueueing, removeUnqueueing } = useBoardStore.getState()
  addUnqueueing(String(issueNumber))
  try {
    const { success, reason = REASON } = await WindowBridge.dispatch.requestUnqueue(issueNumber)
    if (!success) throw new Error(reason)
    await fetchBoardItems('unqueue')
  } catch (error) {
    log('error', 'dispatch/unqueue', `Failed to unqueue issue #${issueNumber}: ${errorMessageOf(error)}`)
    tellFailure(`Issue ${issueNumber} is still queued`)(error)
  } finally {
    removeUnqueueing(String(issueNumber))
  }
}
