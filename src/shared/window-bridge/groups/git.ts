import type { CloneProgress, DiffStats, WorktreeStatus } from '../../worktree-status'
import { command, request, subscription } from '../member'

interface WatchedWorktree {
  worktreePath: string
  state: WorktreeStatus
}

export const gitMembers = {
  'git.checkWorktree': request<[worktreePath: string], { isDirty: boolean }>(),
  'git.resetWorktree': request<[worktreePath: string]>(),
  'git.stashAndReset': request<[worktreePath: string, message: string]>(),

  'git.clone': request<[url: string, destination: string], { success: boolean; error?: string }>(),
  'git.cancelClone': command(),
  'git.onCloneProgress': subscription<[progress: CloneProgress]>(),

  'git.getAllWorktreeStatus': request<[], WatchedWorktree[]>(),
  'git.requestRefresh': request<[worktreePath: string]>(),
  'git.onWorktreeStatus': subscription<[change: WatchedWorktree]>(),
  /** Replaces the worktrees that are watched for a project window. */
  'git.pushWorktreePaths': command<[repositoryWindowId: string, worktreePaths: string[]]>(),
  'git.onMergeInProgress': subscription<[merge: { worktreePath: string; active: boolean }]>(),

  'git.getFileDiff': request<[worktreePath: string, filePath: string, untracked: boolean], string>(),
  'git.getDiffStats': request<[worktreePath: string], DiffStats>(),
}
