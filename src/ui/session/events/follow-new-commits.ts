import { useGitStatusStore } from '@ui/project'
import { useConversations } from '../conversation'
import { updatePrDetails } from '../launch'
import { findTab, useTabs } from '../tabs'

const QUIET_MS = 500

/** Reads a tab's pull request again when the number of unpushed commits in its worktree changes. */
export function followNewCommits(): () => void {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  const stop = useGitStatusStore.subscribe(({ statuses }, before) => {
    for (const [path, { ahead }] of statuses) {
      const previous = before.statuses.get(path)
      if (!previous || previous.ahead === ahead) continue
      clearTimeout(timers.get(path))
      timers.set(
        path,
        setTimeout(() => {
          timers.delete(path)
          readPullRequests(path)
        }, QUIET_MS),
      )
    }
  })
  return () => {
    stop()
    for (const timer of timers.values()) clearTimeout(timer)
  }
}

/**
 * Reads a conflicting pull request again when its tab's turn ends. The push that resolves the conflicts need not change
 * the worktree's status, and a local pull request has no Refresh button.
 */
export function followResolvedConflicts(): () => void {
  return useConversations.subscribe(({ conversations }, before) => {
    for (const { id, worktreePath, pullRequest } of useTabs.getState().tabs) {
      const hasEnded = before.conversations.get(id)?.isTurnRunning && !conversations.get(id)?.isTurnRunning
      if (hasEnded && pullRequest?.details?.mergeableState === 'dirty') readPullRequests(worktreePath)
    }
  })
}

function readPullRequests(path: string): void {
  for (const { id, worktreePath, pullRequest } of useTabs.getState().tabs) {
    if (worktreePath !== path || !pullRequest) continue
    WindowBridge.tracker.getPrDetails({ worktree_path: path, pr_number: pullRequest.number, tab_id: id }).then(
      (details) => findTab(id)?.pullRequest?.number === pullRequest.number && updatePrDetails(id, details),
      (error) => console.error('[PR] Failed to re-fetch PR details:', error),
    )
  }
}
