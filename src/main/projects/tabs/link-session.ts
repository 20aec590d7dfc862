import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'

const CLAUDE = { sessions: 'claude_session', links: 'ivra_issue_claude_session', id: 'session_id' }
const CODEX = { sessions: 'codex_session', links: 'ivra_issue_codex_session', id: 'thread_id' }
const OPENCODE = { sessions: 'opencode_session', links: 'ivra_issue_opencode_session', id: 'session_id' }

/**
 * Counts the usage of a tab's session towards an issue, if the tab has one. The first link of a session and an issue
 * stays as it is.
 */
export function linkSession(
  connection: DatabaseConnection,
  tabId: string,
  issueId: string,
  linkType: 'dispatch' | 'created',
): void {
  const session = ensureSessionRow(connection, tabId)
  if (!session) return
  const { tables, row } = session
  insertNew(connection, tables.links, {
    ivra_issue_id: issueId,
    [tables.id]: row.session_id,
    repository_window_id: row.repository_window_id,
    worktree_path: row.worktree_path,
    command: row.command,
    link_type: linkType,
  })
}

/** Makes the session of a tab known before its usage has been read. */
export function ensureSessionRow(connection: DatabaseConnection, tabId: string) {
  const row = connection.queryOne<TabSessionRow>(
    `SELECT session_id, coalesce(runtime, spawn_runtime) AS runtime, tab.name, git_branch, worktree_path, command,
       repository_window_id, directory_path, datetime('now') AS now
     FROM repository_window_tab AS tab JOIN repositories AS project ON project.id = repository_window_id
     WHERE tab.id = ?`,
    tabId,
  )
  if (!row?.session_id) return undefined
  const tables = row.runtime === 'codex' ? CODEX : row.runtime === 'opencode' ? OPENCODE : CLAUDE
  insertNew(connection, tables.sessions, {
    [tables.id]: row.session_id,
    cwd: row.directory_path,
    repository_window_id: row.repository_window_id,
    repository_window_tab_id: tabId,
    tab_title: row.name,
    started_at: row.now,
    ...(tables === CLAUDE && { git_branch: row.git_branch ?? '' }),
  })
  return { tables, row }
}

/** Counts a merged pull request towards the tab's session, for the usage reports. */
export function countMergedPr(connection: DatabaseConnection, tabId: string): void {
  const session = ensureSessionRow(connection, tabId)
  if (!session) return
  const { sessions, id } = session.tables
  connection.run(
    `UPDATE ${sessions} SET merged_prs = merged_prs + 1, updated_at = datetime('now') WHERE ${id} = ?`,
    session.row.session_id,
  )
}

interface TabSessionRow {
  session_id: string | null
  runtime: string | null
  name: string
  git_branch: string | null
  worktree_path: string | null
  command: string | null
  repository_window_id: string
  directory_path: string
  now: string
}

function insertNew(connection: DatabaseConnection, table: string, row: Record<string, SqlValue>): void {
  const columns = Object.keys(row)
  const sql = `INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
  connection.run(sql, ...Object.values(row))
}
