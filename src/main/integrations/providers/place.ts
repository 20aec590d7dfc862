import type { DatabaseConnection } from '@main/core/database/connection'
import type { TrackerParams } from '@shared/issues'

export interface Place {
  /** Empty when the request names no project and no tab of one. */
  projectId: string
  projectDirectory: string
  /** Where the request works: in a directory that it names, in its tab's worktree, or in the project. */
  directory: string
}

/** Finds out which project a request is for. */
export function placeOf(connection: DatabaseConnection, params: TrackerParams): Place {
  const { repository_window_id: projectId = '', tab_id: tabId = '', cwd } = params
  const found = connection.queryOne<{ id: string; directory_path: string; worktree_path: string | null }>(
    `SELECT project.id, directory_path, worktree_path
     FROM repositories AS project
     LEFT JOIN repository_window_tab AS tab ON tab.repository_window_id = project.id AND tab.id = ?
     WHERE project.id = coalesce(nullif(?, ''), tab.repository_window_id)`,
    ...[tabId, projectId],
  )
  const { id = '', directory_path = '', worktree_path } = found ?? {}
  return { projectId: id, projectDirectory: directory_path, directory: cwd || worktree_path || directory_path }
}
