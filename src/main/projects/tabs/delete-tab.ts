import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { removeWorktree } from '../git/worktrees'
import { findProject } from '../records/repository-record'
import { closeGaps } from './order'

interface DeletedTab {
  id: string
  repository_window_id: string
  repository_window_tab_role_id: string | null
  worktree_path: string | null
}

/** Deletes a tab and its worktree. A worktree with uncommitted changes stays on disk; its branch always stays. */
export async function deleteTabAndWorktree(connection: DatabaseConnection, tab: DeletedTab): Promise<void> {
  inTransaction(connection, () => {
    connection.run('DELETE FROM repository_window_tab WHERE id = ?', tab.id)
    closeGaps(connection, 'repository_window_tab', tab.repository_window_id, tab.repository_window_tab_role_id)
  })
  const project = findProject(connection, tab.repository_window_id)
  if (!project || !tab.worktree_path) return
  try {
    const isRemoved = await removeWorktree(project.directory_path, tab.worktree_path)
    if (!isRemoved) logger.info('git', 'worktree', `${tab.worktree_path} has uncommitted changes and was kept`)
  } catch (error) {
    logger.warn('git', 'worktree', `${tab.worktree_path} could not be removed`, `${error}`)
  }
}
