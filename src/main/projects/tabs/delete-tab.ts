import { existsSync } from 'node:fs'
import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { removeWorktree } from '../git/worktrees'
import { deleteAppState, listAppState, setAppState } from '../records/app-state'
import { findProject, type RepositoryRow } from '../records/repository-record'
import { findTabByWorktree, type TabRow } from '../records/tab-record'
import { type BranchNeeds, deleteFinishedBranches, listMadeBranches } from './finished-branches'
import { closeGaps } from './order'

type DeletedTab = Pick<TabRow, 'id' | 'repository_window_id' | 'repository_window_tab_role_id' | 'worktree_path'>

/** Followed by a worktree's path; the value is the project's id. */
const PENDING_KEY = 'deleted-worktree:'

/** Deletes a tab and its worktree. A worktree with uncommitted changes stays on disk. */
export async function deleteTabAndWorktree(needs: BranchNeeds, tab: DeletedTab): Promise<void> {
  const { connection } = needs
  inTransaction(connection, () => {
    deleteTabRow(connection, tab)
    closeGaps(connection, 'repository_window_tab', tab.repository_window_id, tab.repository_window_tab_role_id)
  })
  const project = findProject(connection, tab.repository_window_id)
  if (project && tab.worktree_path) await removePending(needs, project, tab.worktree_path)
}

/**
 * Deletes a tab and records its worktree for removal at the next start. Looking for worktrees without a tab would not do:
 * they may belong to an instance with another data directory.
 */
export function deleteTabRow(connection: DatabaseConnection, tab: DeletedTab): void {
  if (tab.worktree_path) setAppState(connection, PENDING_KEY + tab.worktree_path, tab.repository_window_id)
  connection.run('DELETE FROM repository_window_tab WHERE id = ?', tab.id)
}

export async function removeWorktreesOfDeletedTabs(needs: BranchNeeds, project: RepositoryRow): Promise<void> {
  for (const { key, value } of listAppState(needs.connection, PENDING_KEY)) {
    if (value === project.id) await removePending(needs, project, key.slice(PENDING_KEY.length))
  }
}

/** Removes a worktree with the branches that Ivra made there, as far as nothing gets lost. False when it holds work. */
export async function removeTabWorktree(needs: BranchNeeds, repository: string, path: string): Promise<boolean> {
  const branches = await listMadeBranches(path).catch(() => [])
  if (!(await removeWorktree(repository, path))) return false
  await deleteFinishedBranches(needs, repository, branches)
  return true
}

async function removePending(needs: BranchNeeds, project: RepositoryRow, path: string): Promise<void> {
  const { connection } = needs
  try {
    if (!findTabByWorktree(connection, path) && !(await removeTabWorktree(needs, project.directory_path, path))) {
      logger.info('git', 'worktree', `${path} has uncommitted changes and was kept`)
    }
  } catch (error) {
    // git also fails for a worktree that is gone already.
    if (existsSync(path)) {
      // On Windows a program may still use the folder. It stays recorded, so the next start tries again.
      return logger.warn('git', 'worktree', `${path} could not be removed`, `${error}`)
    }
  }
  if (connection.isOpen()) deleteAppState(connection, PENDING_KEY + path)
}
