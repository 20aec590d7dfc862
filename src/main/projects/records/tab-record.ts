import { create } from '@bufbuild/protobuf'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { type LaunchParams, parseLaunchParams } from '@shared/launch-params'
import {
  type RepositoryWindowSubtab,
  RepositoryWindowSubtabSchema,
  type RepositoryWindowTab,
  RepositoryWindowTabSchema,
  ShellType,
  SubtabType,
  TabType,
} from '@shared/schema/havrindel/v1/repository_window_pb'

/** A row of `repository_window_tab` with the name of its role. */
export interface TabRow {
  id: string
  repository_window_id: string
  name: string
  is_active: number
  sort_order: number
  type: string
  worktree_path: string | null
  repository_window_tab_role_id: string | null
  role: string | null
  base_branch: string | null
  shell_type: string
  trusted: number
  last_status_update: string | null
  dispatched_issue_number: string | null
  dispatched_issue_title: string | null
  session_id: string | null
  pr_number: number | null
  runtime: string | null
  launch_params: string | null
  pr_url: string | null
  working_dir: string | null
  git_branch: string | null
  is_completed: number
  command: string | null
  spawn_model: string | null
  spawn_runtime: string | null
  first_created_issue_number: number | null
  first_created_issue_title: string | null
  last_created_issue_number: number | null
  last_created_issue_title: string | null
  following_issue_number: number | null
  dispatched_issue_uri: string | null
  pr_view_shown: number
  pr_was_read: number
}

/** A tab that is to be created, with a worktree of its own. */
export interface NewTab {
  repositoryWindowId: string
  name: string
  role: string
  sortOrder?: number
  shellType?: ShellType
  launchParams?: string
}

export interface SubtabRow {
  id: string
  repository_window_tab_id: string
  name: string
  type: string
  sort_order: number
  is_run_config: number
}

/** Selects rows for `tabRowToMessage`; conditions name the tab's own columns with `tab.`. */
export const SELECT_TABS = `
  SELECT tab.*, role.name AS role
  FROM repository_window_tab AS tab
  LEFT JOIN repository_window_tab_role AS role ON role.id = tab.repository_window_tab_role_id`

export function findTab(connection: DatabaseConnection, tabId: string): TabRow | undefined {
  return connection.queryOne<TabRow>(`${SELECT_TABS} WHERE tab.id = ?`, tabId)
}

export function storeUnfinishedMessages(connection: DatabaseConnection, tabId: string, messages: object[]): void {
  if (messages.length === 0) {
    connection.run('DELETE FROM unfinished_messages WHERE repository_window_tab_id = ?', tabId)
    return
  }
  // The help assistant has no tab.
  const sql = 'INSERT OR REPLACE INTO unfinished_messages SELECT id, ? FROM repository_window_tab WHERE id = ?'
  connection.run(sql, JSON.stringify(messages), tabId)
}

/** The messages, as JSON, that the tab's agent has not taken up yet. */
export function readUnfinishedMessages(connection: DatabaseConnection, tabId: string): string | undefined {
  const sql = 'SELECT messages FROM unfinished_messages WHERE repository_window_tab_id = ?'
  return connection.queryOne<{ messages: string }>(sql, tabId)?.messages
}

/** Replaces some of a tab's launch parameters. Never fails: the agent goes on also when the disk is full. */
export function storeLaunchParams(
  connection: DatabaseConnection,
  tabId: string,
  changed: Pick<LaunchParams, 'run' | 'isPlanMode'>,
): void {
  try {
    const json = JSON.stringify({ ...parseLaunchParams(findTab(connection, tabId)?.launch_params), ...changed })
    connection.run('UPDATE repository_window_tab SET launch_params = ? WHERE id = ?', json, tabId)
  } catch (error) {
    logger.error('session', 'launchParams', `The launch parameters of tab ${tabId} were not stored`, error)
  }
}

export function findTabBySession(connection: DatabaseConnection, sessionId: string): TabRow | undefined {
  return connection.queryOne<TabRow>(`${SELECT_TABS} WHERE tab.session_id = ?`, sessionId)
}

export function findTabByWorktree(connection: DatabaseConnection, worktreePath: string): TabRow | undefined {
  return connection.queryOne<TabRow>(`${SELECT_TABS} WHERE tab.worktree_path = ?`, worktreePath)
}

export function listTabsOfProject(connection: DatabaseConnection, projectId: string): TabRow[] {
  return connection.queryAll<TabRow>(
    `${SELECT_TABS} WHERE tab.repository_window_id = ? ORDER BY tab.sort_order`,
    projectId,
  )
}

/** The issues that workers and reviewers have. */
export function listHeldIssues(connection: DatabaseConnection, projectId: string): number[] {
  return listTabsOfProject(connection, projectId).flatMap(({ role, dispatched_issue_number: issue }) =>
    issue && role !== 'admin' ? Number(issue) : [],
  )
}

/** For the tab's own pull request. One without an address is local. */
export function storePullRequest(connection: DatabaseConnection, tabId: string, number: number, url: string): void {
  const sql = 'UPDATE repository_window_tab SET pr_number = ?, pr_url = ?, pr_was_read = 0 WHERE id = ?'
  connection.run(sql, number, url || null, tabId)
}

/** What `updateTab` stores when an issue was created in a tab. */
export function fieldsOfCreatedIssue(tab: TabRow | undefined, number: number, title: string) {
  const isFirst = !tab?.first_created_issue_number
  return {
    lastCreatedIssueNumber: number,
    lastCreatedIssueTitle: title,
    ...(isFirst && { firstCreatedIssueNumber: number, firstCreatedIssueTitle: title }),
  }
}

/** Stores by which engine the tab's agent runs, so that a restart resumes it by the same one. */
export function storeShellType(connection: DatabaseConnection, tabId: string, shellType: ShellType): void {
  connection.run('UPDATE repository_window_tab SET shell_type = ? WHERE id = ?', ShellType[shellType], tabId)
}

export function tabRowToMessage(row: TabRow): RepositoryWindowTab {
  return create(RepositoryWindowTabSchema, {
    id: row.id,
    repositoryWindowId: row.repository_window_id,
    name: row.name,
    isActive: row.is_active === 1,
    sortOrder: row.sort_order,
    type: valueNamed(TabType, row.type),
    worktreePath: row.worktree_path ?? '',
    role: row.role ?? '',
    baseBranch: row.base_branch ?? '',
    shellType: valueNamed(ShellType, row.shell_type),
    trusted: row.trusted === 1,
    lastStatusUpdate: row.last_status_update ?? '',
    dispatchedIssueNumber: row.dispatched_issue_number ?? '',
    dispatchedIssueTitle: row.dispatched_issue_title ?? '',
    sessionId: row.session_id ?? undefined,
    prNumber: row.pr_number ?? undefined,
    runtime: row.runtime ?? undefined,
    launchParams: row.launch_params ?? undefined,
    prUrl: row.pr_url ?? undefined,
    workingDir: row.working_dir ?? undefined,
    gitBranch: row.git_branch ?? undefined,
    isCompleted: row.is_completed === 1,
    command: row.command ?? undefined,
    spawnModel: row.spawn_model ?? undefined,
    spawnRuntime: row.spawn_runtime ?? undefined,
    firstCreatedIssueNumber: row.first_created_issue_number ?? undefined,
    firstCreatedIssueTitle: row.first_created_issue_title ?? undefined,
    lastCreatedIssueNumber: row.last_created_issue_number ?? undefined,
    lastCreatedIssueTitle: row.last_created_issue_title ?? undefined,
    followingIssueNumber: row.following_issue_number ?? undefined,
    dispatchedIssueUri: row.dispatched_issue_uri ?? undefined,
    prViewShown: row.pr_view_shown === 1,
    prWasRead: row.pr_was_read === 1,
  })
}

export function findSubtab(connection: DatabaseConnection, subtabId: string): SubtabRow | undefined {
  return connection.queryOne<SubtabRow>('SELECT * FROM repository_window_subtab WHERE id = ?', subtabId)
}

export function loadSubtabs(connection: DatabaseConnection, tabId: string): SubtabRow[] {
  const sql = 'SELECT * FROM repository_window_subtab WHERE repository_window_tab_id = ? ORDER BY sort_order'
  return connection.queryAll<SubtabRow>(sql, tabId)
}

export function subtabRowToMessage(row: SubtabRow, resolvedCwd: string): RepositoryWindowSubtab {
  return create(RepositoryWindowSubtabSchema, {
    id: row.id,
    repositoryWindowTabId: row.repository_window_tab_id,
    name: row.name,
    type: valueNamed(SubtabType, row.type),
    sortOrder: row.sort_order,
    resolvedCwd,
    isRunConfig: row.is_run_config === 1,
  })
}

/** Where a tab's terminals start: in its worktree, or in the project when it has none. */
export function resolveTabCwd(connection: DatabaseConnection, tabId: string): string {
  const row = connection.queryOne<{ cwd: string }>(
    `SELECT coalesce(nullif(tab.worktree_path, ''), project.directory_path) AS cwd
     FROM repository_window_tab AS tab JOIN repositories AS project ON project.id = tab.repository_window_id
     WHERE tab.id = ?`,
    tabId,
  )
  return row?.cwd ?? ''
}

/** The value of a generated enumeration that the database holds by name; 0, unspecified, for any other text. */
function valueNamed<V extends number>(enumeration: Record<string, V | string>, name: string): V {
  const value = enumeration[name]
  return typeof value === 'number' ? value : (0 as V)
}
