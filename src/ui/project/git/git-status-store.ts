import { isSameWorktreeStatus, type WorktreeStatus } from '@shared/worktree-status'
import { createStore } from '@ui/shell'

/** What git says of the watched worktrees, by their paths. */
interface GitStatusState {
  statuses: ReadonlyMap<string, WorktreeStatus>
  /** Where a pull request is being merged: the files that change there are not the agent's. */
  mergeInProgress: ReadonlySet<string>
  upsert(worktreePath: string, status: WorktreeStatus): void
  hydrate(worktrees: { worktreePath: string; state: WorktreeStatus }[]): void
  setMergeInProgress(worktreePath: string, active: boolean): void
}

export const useGitStatusStore = createStore<GitStatusState>((set, get) => ({
  statuses: new Map(),
  mergeInProgress: new Set(),

  upsert(worktreePath, status) {
    const before = get().statuses.get(worktreePath)
    if (before && isSameWorktreeStatus(before, status)) return
    set({ statuses: new Map(get().statuses).set(worktreePath, status) })
  },

  hydrate(worktrees) {
    set({ statuses: new Map(worktrees.map(({ worktreePath, state }) => [worktreePath, state])) })
  },

  setMergeInProgress(worktreePath, active) {
    const merging = new Set(get().mergeInProgress)
    if (active) merging.add(worktreePath)
    else merging.delete(worktreePath)
    set({ mergeInProgress: merging })
  },
}))

const { upsert, hydrate, setMergeInProgress } = useGitStatusStore.getState()
WindowBridge.git.onWorktreeStatus(({ worktreePath, state }) => upsert(worktreePath, state))
WindowBridge.git.onMergeInProgress(({ worktreePath, active }) => setMergeInProgress(worktreePath, active))
void WindowBridge.git.getAllWorktreeStatus().then(hydrate)

/** False during a merge. */
export const selectHasUncommittedChanges = (worktreePath: string) => (state: GitStatusState) =>
  !state.mergeInProgress.has(worktreePath) && !!state.statuses.get(worktreePath)?.files.length
