import { useBoardStore } from './board-store'
import { changeAtOnce } from './change-at-once'
import { unlabelIssue } from './label-issue'

/**
 * Removes the labels from the card at once, and at the tracker after `permission`. When either is refused, puts them back
 * and rejects with the reason.
 */
export async function removeIssueLabels(
  issueNumber: string,
  labels: string[],
  permission?: Promise<void>,
): Promise<void> {
  const { trackerParams } = useBoardStore.getState()
  if (!trackerParams || labels.length === 0) return
  await changeAtOnce(
    issueNumber,
    (board) => unlabelIssue(board, issueNumber, labels),
    async () => {
      await permission
      await WindowBridge.tracker.removeLabel({ ...trackerParams, issue_number: Number(issueNumber), labels })
    },
  )
}

/** Adds the labels to the issue and, once the tracker has them, to its card. */
export async function addIssueLabels(issueNumber: string, labels: string[]): Promise<void> {
  const { trackerParams, addIssueLabel } = useBoardStore.getState()
  if (!trackerParams) return
  await WindowBridge.tracker.addLabel({ ...trackerParams, issue_number: Number(issueNumber), labels })
  addIssueLabel(issueNumber, labels)
}
