import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { findProject } from '../records/repository-record'
import type { TabRow } from '../records/tab-record'
import type { BranchNeeds } from '../worktrees/finished-branches'
import { recordRemoval, removeRecordedWorktree } from '../worktrees/remove-worktree'
import { deleteOrphanedDrafts } from './drafts'
import { closeGaps } from './order'

type DeletedTab = Pick<TabRow, 'id' | 'repository_window_id' | 'repository_window_tab_role_id' | 'worktree_path'>

/** Deletes a tab and its worktree. A worktree with uncommitted changes stays on disk. */
export async function deleteTabAndWorktree(needs: BranchNeeds, tab: DeletedTab): Promise<void> {
  const { connection } = needs
  inTransaction(connection, () => {
    deleteTabRow(connection, tab)
    closeGaps(connection, 'repository_window_tab', tab.repository_window_id, tab.repository_window_tab_role_id)
  })
  const project = findProject(connection, tab.repository_window_id)
  if (project && tab.worktree_path) await removeRecordedWorktree(needs, project, tab.worktree_path)
}

/** Deletes a tab and records its worktree for removal. */
export function deleteTabRow(connection: DatabaseConnection, tab: DeletedTab): void {
  recordRemoval(connection, tab)
  connection.run('DELETE FROM repository_window_tab WHERE id = ?', tab.id)
  deleteOrphanedDrafts(connection)
}
