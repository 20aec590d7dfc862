import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { findProject, findTab, type TabRow } from '@main/projects'
import { type AgentRuntime, isAgentRuntime } from '@shared/agent-sessions'
import { RUNTIME_TABLES } from '../runtime-tables'

/** Creates the row of a tab's session ahead of its first ingest. Undefined for a tab without a session. */
export function ensureSessionRow(connection: DatabaseConnection, tabId: string) {
  const tab = findTab(connection, tabId)
  const project = tab && findProject(connection, tab.repository_window_id)
  if (!tab?.session_id || !project) return undefined
  const tables = RUNTIME_TABLES[runtimeOf(tab)]
  insertNew(connection, tables.sessions, {
    [tables.id]: tab.session_id,
    cwd: project.directory_path,
    repository_window_id: project.id,
    repository_window_tab_id: tabId,
    tab_title: tab.name,
    started_at: new Date().toISOString(),
    ...(tables.runtime === 'claude' && { git_branch: tab.git_branch ?? '' }),
  })
  return { tables, tab }
}

/** Counts the usage of a tab's session, if it has one, towards an issue. An existing link stays as it is. */
export function linkSession(
  connection: DatabaseConnection,
  tabId: string,
  issueId: string,
  linkType: 'dispatch' | 'created',
): void {
  const session = ensureSessionRow(connection, tabId)
  if (!session) return
  const { tables, tab } = session
  insertNew(connection, tables.links, {
    ivra_issue_id: issueId,
    [tables.id]: tab.session_id,
    repository_window_id: tab.repository_window_id,
    worktree_path: tab.worktree_path,
    command: tab.command,
    link_type: linkType,
  })
}

/** Counts a merged pull request towards the tab's session. Never fails: the merge itself is done. */
export function countMergedPr(connection: DatabaseConnection, tabId: string): void {
  try {
    const session = ensureSessionRow(connection, tabId)
    if (!session) return
    const { sessions, id } = session.tables
    connection.run(
      `UPDATE ${sessions} SET merged_prs = merged_prs + 1, updated_at = datetime('now') WHERE ${id} = ?`,
      session.tab.session_id,
    )
  } catch (error) {
    logger.warn('usage', 'countMergedPr', `A merge was not counted (tabId=${tabId})`, `${error}`)
  }
}

export function runtimeOf({ runtime, spawn_runtime }: TabRow): AgentRuntime {
  const name = runtime || spawn_runtime
  return isAgentRuntime(name) ? name : 'claude'
}

function insertNew(connection: DatabaseConnection, table: string, row: Record<string, SqlValue>): void {
  const columns = Object.keys(row)
  const sql = `INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
  connection.run(sql, ...Object.values(row))
}
