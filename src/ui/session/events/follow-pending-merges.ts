import { errorMessageOf, isIssueNotFoundError } from '@shared/error-message'
import { isMerged, type PendingMerge } from '@shared/pull-requests'
import { statusNameOf, useBoardStore } from '@ui/project'
import { finishMerge } from '../launch'
import { log, useTabs } from '../tabs'
import { awaitsHumanReview } from './follow-issues'

/**
 * The window merges a pull request and then moves its issue, and may have been reloaded or closed in between. This
 * catches up for the merges that an earlier page has begun.
 */
export function followPendingMerges(): () => void {
  const { projectId, directoryPath } = useTabs.getState()
  const pending = new Set<PendingMerge>()
  let hasChecked = false
  let isStopped = false

  function checkAll() {
    const { hasFetched, error } = useBoardStore.getState()
    if (isStopped || !hasFetched || error) return
    hasChecked = true
    for (const merge of pending) check(merge).catch((reason) => logFailure(merge, reason))
  }

  async function check(merge: PendingMerge): Promise<void> {
    const { issueNumber, prNumber, isLocal } = merge
    if (awaitsHumanReview(issueNumber) || (await isDone(issueNumber))) {
      const place = { worktree_path: directoryPath, repository_window_id: projectId }
      const details = await WindowBridge.tracker.getPrDetails({ ...place, pr_number: prNumber, is_local: isLocal })
      if (!isStopped && isMerged(details) && pending.delete(merge))
        await finishMerge(merge, details, { mayBeDone: true })
    } else if (pending.delete(merge)) await WindowBridge.pr.removePendingMerge(projectId, prNumber)
  }

  WindowBridge.pr.listPendingMerges(projectId).then(
    (merges) => {
      for (const merge of merges) pending.add(merge)
      checkAll()
    },
    () => {},
  )
  const stops = [
    useBoardStore.subscribe(() => hasChecked || checkAll()),
    // After a reload, the main process may still be merging.
    WindowBridge.git.onMergeInProgress(({ active }) => active || checkAll()),
  ]
  return () => {
    isStopped = true
    for (const stop of stops) stop()
  }
}

/** The board may not have loaded the issues that are done. */
async function isDone(issueNumber: number): Promise<boolean> {
  const { trackerParams } = useBoardStore.getState()
  if (!trackerParams) return false
  try {
    const { status } = await WindowBridge.tracker.getIssue({ ...trackerParams, issueNumber })
    return status === (statusNameOf('done') ?? 'Done')
  } catch (error) {
    if (isIssueNotFoundError(error)) return false
    throw error
  }
}

function logFailure({ prNumber }: PendingMerge, reason: unknown): void {
  log('warn', 'session/merge', `Could not finish the merge of pull request #${prNumber}: ${errorMessageOf(reason)}`)
}
