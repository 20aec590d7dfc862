import { type DiffStats, isSameWorktreeStatus, type WorktreeStatus } from '@shared/worktree-status'
import { createStore, withEntry, withoutEntry } from '@ui/shell'
import { type DiffLine, newFileDiffLines, parseUnifiedDiff } from './diff-lines'

/** Git status and cached diffs of the watched worktrees, by worktree path. */
interface GitStatusState {
  statuses: ReadonlyMap<string, WorktreeStatus>
  /** Worktrees in which a pull request is being merged. Files that change there meanwhile are not the agent's. */
  mergeInProgress: ReadonlySet<string>
  /** By file path as git's status gives it. Dropped when the worktree's status changes. */
  diffs: ReadonlyMap<string, ReadonlyMap<string, DiffLine[]>>
  diffStats: ReadonlyMap<string, DiffStats>
  upsert(worktreePath: string, status: WorktreeStatus): void
  hydrate(worktrees: { worktreePath: string; state: WorktreeStatus }[]): void
  setMergeInProgress(worktreePath: string, active: boolean): void
  fetchFileDiff(worktreePath: string, filePath: string, untracked: boolean): Promise<void>
  fetchDiffStats(worktreePath: string): Promise<void>
  /** The answer arrives as a status push. */
  requestRefresh(worktreePath: string): Promise<void>
  /** Frees what is cached for a worktree whose tab was removed. */
  forgetWorktree(worktreePath: string): void
}

/** The text of each cached diff. Parsing a long one again, after each command of an agent, would block the window. */
const texts = new WeakMap<DiffLine[], string>()

export const useGitStatusStore = createStore<GitStatusState>((set, get) => ({
  statuses: new Map(),
  mergeInProgress: new Set(),
  diffs: new Map(),
  diffStats: new Map(),

  upsert(worktreePath, status) {
    const before = get().statuses.get(worktreePath)
    if (before && isSameWorktreeStatus(before, status)) return
    set({ statuses: withEntry(get().statuses, worktreePath, status), ...withoutDiffs(get(), worktreePath) })
  },

  hydrate(worktrees) {
    const statuses = new Map(worktrees.map(({ worktreePath, state }) => [worktreePath, state]))
    set({ statuses, ...[...statuses.keys()].reduce(withoutDiffs, { diffs: get().diffs, diffStats: get().diffStats }) })
  },

  setMergeInProgress(worktreePath, active) {
    const merging = new Set(get().mergeInProgress)
    if (active) merging.add(worktreePath)
    else merging.delete(worktreePath)
    set({ mergeInProgress: merging })
  },

  async fetchFileDiff(worktreePath, filePath, untracked) {
    const text = await WindowBridge.git.getFileDiff(worktreePath, filePath, untracked)
    const { diffs } = get()
    const cached = diffs.get(worktreePath)?.get(filePath)
    if (cached && texts.get(cached) === text) return
    const lines = untracked ? newFileDiffLines(text) : parseUnifiedDiff(text)
    texts.set(lines, text)
    set({ diffs: withEntry(diffs, worktreePath, withEntry(diffs.get(worktreePath) ?? new Map(), filePath, lines)) })
  },

  async fetchDiffStats(worktreePath) {
    const stats = await WindowBridge.git.getDiffStats(worktreePath)
    set({ diffStats: withEntry(get().diffStats, worktreePath, stats) })
  },

  requestRefresh: (worktreePath) => WindowBridge.git.requestRefresh(worktreePath),

  forgetWorktree(worktreePath) {
    set({
      statuses: withoutEntry(get().statuses, worktreePath),
      ...withoutDiffs(get(), worktreePath),
    })
  },
}))

type CachedDiffs = Pick<GitStatusState, 'diffs' | 'diffStats'>

function withoutDiffs({ diffs, diffStats }: CachedDiffs, worktreePath: string): CachedDiffs {
  return { diffs: withoutEntry(diffs, worktreePath), diffStats: withoutEntry(diffStats, worktreePath) }
}

/** Keeps the store up to date. The main process pushes only changes, so a page that has reconnected asks again. */
export function followGitStatus(): () => void {
  const { upsert, hydrate, setMergeInProgress } = useGitStatusStore.getState()
  const load = () => WindowBridge.git.getAllWorktreeStatus().then(hydrate, () => {})
  const stops = [
    WindowBridge.git.onWorktreeStatus(({ worktreePath, state }) => upsert(worktreePath, state)),
    WindowBridge.git.onMergeInProgress(({ worktreePath, active }) => setMergeInProgress(worktreePath, active)),
    WindowBridge.onConnectionChange((isOpen) => {
      if (!isOpen) return
      useGitStatusStore.setState({ mergeInProgress: new Set() })
      void load()
    }),
  ]
  void load()
  return () => {
    for (const stop of stops) stop()
  }
}

/** Zero during a merge. */
export const selectChangedFileCount = (worktreePath: string) => (state: GitStatusState) => {
  const status = state.statuses.get(worktreePath)
  return !status || state.mergeInProgress.has(worktreePath) ? 0 : status.files.length + status.unlisted
}

export const selectHasUncommittedChanges = (worktreePath: string) => (state: GitStatusState) =>
  selectChangedFileCount(worktreePath)(state) > 0

/** Uncommitted changes, or commits that are not published yet. */
export const selectHasWork = (worktreePath: string) => (state: GitStatusState) =>
  selectHasUncommittedChanges(worktreePath)(state) || (state.statuses.get(worktreePath)?.ahead ?? 0) > 0
