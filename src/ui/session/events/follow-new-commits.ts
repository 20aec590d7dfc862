import { useGitStatusStore } from '@ui/project'
import { useConversations } from '../conversation'
import { refreshQuietly } from '../launch'
import { useTabs } from '../tabs'

const QUIET_MS = 500

/** Reads a tab's pull request again when the branch of its worktree, or the number of unpushed commits there, changes. */
export function followNewCommits(): () => void {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  const stop = useGitStatusStore.subscribe(({ statuses }, before) => {
    for (const [path, { ahead, branch }] of statuses) {
      const previous = before.statuses.get(path)
      if (!previous || (previous.ahead === ahead && previous.branch === branch)) continue
      clearTimeout(timers.get(path))
      timers.set(
        path,
        setTimeout(() => {
          timers.delete(path)
          for (const { id, worktreePath } of useTabs.getState().tabs) if (worktreePath === path) void refreshQuietly(id)
        }, QUIET_MS),
      )
    }
  })
  return () => {
    stop()
    for (const timer of timers.values()) clearTimeout(timer)
  }
}

/** Reads a tab's pull request again when its agent's turn ends: a push need not change the worktree's status. */
export function followEndedTurns(): () => void {
  return useConversations.subscribe(({ conversations }, before) => {
    for (const [id, { isTurnRunning }] of before.conversations) {
      if (isTurnRunning && !conversations.get(id)?.isTurnRunning) void refreshQuietly(id)
    }
  })
}
