import { existsSync } from 'node:fs'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { Place } from '@main/integrations'
import { findProject, findTab } from '@main/projects'
import type { Caller } from './calling-tab'

/** The project and the host worktree of the calling tab. */
export function placeOfTab(connection: DatabaseConnection, { tab_id }: Caller): Place & { tabId: string } {
  if (!tab_id) throw new Error('This tool works only for an agent that runs in a tab of Ivra')
  const tab = findTab(connection, tab_id)
  const project = tab && findProject(connection, tab.repository_window_id)
  if (!project) throw new Error(`Tab not found: ${tab_id}`)
  const { id: projectId, directory_path: projectDirectory } = project
  return { tabId: tab_id, projectId, projectDirectory, directory: tab.worktree_path || projectDirectory }
}

/**
 * Where a call works on the host. An agent in a tab can choose only between its worktree and the project: its `cwd` may
 * be a subfolder, or a path inside its sandbox.
 */
export function hostDirectoryOf(connection: DatabaseConnection, caller: Caller): string {
  const { tab_id, cwd } = caller
  if (!tab_id && cwd && existsSync(cwd)) return cwd
  const { directory, projectDirectory } = placeOfTab(connection, caller)
  return cwd === projectDirectory ? projectDirectory : directory
}
