import { existsSync } from 'node:fs'
import type { DatabaseConnection } from '@main/core/database/connection'
import { listWorktrees } from '@main/core/git/worktree-list'
import { logger } from '@main/core/logging/logger'
import { realPlace } from '../git/worktrees'
import { findProject } from '../records/repository-record'
import { deleteOrphanedDrafts } from './drafts'

interface TabWorktree {
  id: string
  worktree_path: string
  base_branch: string | null
}

/** Forgets the tabs whose worktree git no longer knows, and learns the branches of those that it does. */
export async function reconcileWorktrees(connection: DatabaseConnection, projectId: string): Promise<void> {
  const project = findProject(connection, projectId)
  if (!project) return
  // Read before git answers, or a tab that is created meanwhile would seem to have lost its worktree.
  const tabs = connection.queryAll<TabWorktree>(
    `SELECT id, worktree_path, base_branch FROM repository_window_tab
     WHERE repository_window_id = ? AND worktree_path <> ''`,
    projectId,
  )
  const [main, ...linked] = await listWorktrees(project.directory_path).catch(() => [])
  const place = await realPlace(project.directory_path)
  // A directory that has lost its repository may lie inside another one.
  if (!main || (await realPlace(main.path)) !== place) return

  const branches = new Map([[place, '']])
  for (const { path, branch } of linked) branches.set(await realPlace(path), branch)
  for (const { id, worktree_path, base_branch } of tabs) {
    const branch = branches.get(await realPlace(worktree_path))
    if (branch === undefined) {
      connection.run('DELETE FROM repository_window_tab WHERE id = ?', id)
      deleteOrphanedDrafts(connection)
      if (existsSync(worktree_path)) {
        logger.warn(
          'git',
          'worktree',
          `${worktree_path} is no worktree of the repository any more; its files were kept`,
        )
      }
    } else if (branch && !base_branch) {
      connection.run('UPDATE repository_window_tab SET base_branch = ? WHERE id = ?', branch, id)
    }
  }
}
