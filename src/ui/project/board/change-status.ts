import type { StatusChangeResult } from '@shared/issues'
import { useBoardStore } from './board-store'
import { changeAtOnce } from './change-at-once'
import { moveIssue, nameOfStatus } from './move-issue'

/** The tracker's name for a status that the workflow knows by this id. */
export function statusNameOf(id: string, { workflow } = useBoardStore.getState()): string | undefined {
  return nameOfStatus(workflow, id)
}

/** Moves the card once the tracker has moved the issue; rejects with the reason when it does not. */
export async function moveIssueWithComment(issueNumber: number, status: string): Promise<void> {
  const { trackerParams, moveItem } = useBoardStore.getState()
  if (!trackerParams) return
  await requestStatus(issueNumber, status, `Moved to ${status} at ${momentText(new Date())}`)
  moveItem(String(issueNumber), status)
}

/** Moves the card at once; when the tracker refuses, puts it back and rejects with the reason. */
export async function setIssueStatusOptimistic(issueNumber: string, status: string): Promise<void> {
  const { trackerParams } = useBoardStore.getState()
  if (!trackerParams) return
  await changeAtOnce(
    issueNumber,
    (board) => moveIssue(board, issueNumber, status),
    () => requestStatus(Number(issueNumber), status),
  )
}

/** Moves the issue only if it still has the expected status, and tells which it has now. */
export async function checkAndSetIssueStatus(
  issueNumber: string,
  expectedStatus: string,
  newStatus: string,
): Promise<{ updated: boolean; currentStatus: string }> {
  const { trackerParams, moveItem } = useBoardStore.getState()
  if (!trackerParams) return { updated: false, currentStatus: '' }
  const results = await WindowBridge.tracker.checkAndSetStatus({
    ...trackerParams,
    items: [{ issue_number: Number(issueNumber), expected_status: expectedStatus, new_status: newStatus }],
  })
  const result = results[issueNumber]
  if (result?.error) throw new Error(reasonOf(result))
  if (!result?.updated) return { updated: false, currentStatus: result?.currentStatus ?? '' }
  moveItem(issueNumber, newStatus)
  return { updated: true, currentStatus: newStatus }
}

async function requestStatus(issueNumber: number, status: string, comment?: string): Promise<void> {
  const results = await WindowBridge.tracker.setIssueStatus({
    ...useBoardStore.getState().trackerParams,
    items: [{ issue_number: issueNumber, status, ...(comment && { comment }) }],
  })
  // A refusal comes in the result; the request itself succeeds.
  const result = results[issueNumber]
  if (result && !result.success) throw new Error(reasonOf(result))
}

function reasonOf({ error, statusName }: Omit<StatusChangeResult, 'success'>): string {
  if (error === 'status_not_configured') return `The tracker has no status "${statusName}".`
  return error || 'The tracker refused the change.'
}

function momentText(moment: Date): string {
  const date = moment.toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' })
  const time = moment.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' })
  // Browsers put a narrow space before "PM", which trackers may not show.
  return `${date} at ${time.replace('\u202f', ' ')}`
}
