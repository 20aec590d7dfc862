import { useGitStatusStore } from '@ui/project'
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

function readPullRequests(path: string): void {
  for (const { id, worktreePath, pullRequest } of useTabs.getState().tabs) {
    if (worktreePath !== path || !pullRequest) continue
    WindowBridge.tracker.getPrDetails({ worktree_path: path, pr_number: pullRequest.number, tab_id: id }).then(
      (details) => findTab(id)?.pullRequest?.number === pullRequest.number && updatePrDetails(id, details),
      (error) => console.error('[PR] Failed to re-fetch PR details on ahead change:', error),
    )
  }
}
