import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'
import { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { findProject } from '../records/repository-record'
import { findTab, type NewTab, type TabRow } from '../records/tab-record'
import { ADMIN_ROLE_ID, findRoleId } from '../records/tab-roles'
import type { TabWorktrees } from '../worktrees/tab-worktrees'
import type { WorktreePlace } from '../worktrees/worktree-place'
import { freeTabName } from './names'
import { nextPlace } from './order'
import { closeVacancy } from './vacancies'

/** Every tab has a worktree and a branch of its own; only the one that edits the permissions works in the project. */
export async function createTab(
  connection: DatabaseConnection,
  worktrees: TabWorktrees,
  wanted: NewTab & { noteKey?: string },
): Promise<TabRow | undefined> {
  const { repositoryWindowId, name, role, sortOrder, shellType = ShellType.UNSPECIFIED, launchParams } = wanted
  if (!role) throw new Error('Role is required when creating a tab')
  const roleId = findRoleId(connection, role)
  const project = findProject(connection, repositoryWindowId)
  if (!project) throw new Error(`Repository not found: ${repositoryWindowId}`)

  const id = uuidv7()
  const insert = (place?: WorktreePlace) => {
    closeVacancy(connection, { projectId: project.id, name })
    connection.run(
      `INSERT INTO repository_window_tab (id, repository_window_id, name, sort_order, type, shell_type, worktree_path,
         repository_window_tab_role_id, base_branch, trusted, launch_params)
       VALUES (?, ?, ?, ?, 'WORKTREE', ?, ?, ?, ?, ?, ?)`,
      id,
      project.id,
      freeTabName(name, namesOf(connection, project.id)),
      sortOrder ?? nextPlace(connection, 'repository_window_tab', project.id, roleId),
      ShellType[shellType] ?? 'UNSPECIFIED',
      place?.targetPath ?? null,
      roleId,
      place?.branch ?? '',
      Number(roleId === ADMIN_ROLE_ID),
      launchParams || null,
    )
  }
  if (name.toLowerCase() === 'permissions') inTransaction(connection, insert)
  else {
    const tab = launchParams ? { name, role, shellType, launchParams } : undefined
    await worktrees.add(project, insert, tab, wanted.noteKey)
  }
  return findTab(connection, id)
}

function namesOf(connection: DatabaseConnection, projectId: string): string[] {
  const sql = 'SELECT name FROM repository_window_tab WHERE repository_window_id = ?'
  return connection.queryAll<{ name: string }>(sql, projectId).map(({ name }) => name)
}
