import type { DatabaseConnection } from '@main/core/database/connection'
import type { UsageToPrice } from '@shared/models'
import { BY_MODEL, RUNTIME_TABLES, type RuntimeTables, SUM_USAGE_COLUMNS, selectModelUsage } from '../runtime-tables'

/**
 * The use of one model by a session and its sub-agents. A part whose cost is known has a row of its own, next to that of
 * the rest.
 */
export interface SessionUsageRow extends UsageToPrice {
  sessionId: string
  model: string
  repositoryName: string | null
  issueKey: string | null
  issueTitle: string | null
  epicKey: string | null
  epicTitle: string | null
  command: string | null
  requestCount: number
  /** Of all parts together. */
  durationSeconds: number | null
}

const PUSHED_DAYS = 7
const PUSHED_RUNTIMES = [RUNTIME_TABLES.claude, RUNTIME_TABLES.opencode]
const SESSIONS_PER_BATCH = 200

/**
 * The sessions that were updated since local midnight a week ago, in batches. Each comes from a query of its own, so that
 * the caller can let other work run in between.
 */
export function* querySessions(connection: DatabaseConnection): Generator<SessionUsageRow[]> {
  const now = new Date()
  const since = new Date(now.getFullYear(), now.getMonth(), now.getDate() - PUSHED_DAYS)
  for (const tables of PUSHED_RUNTIMES) {
    const recent = connection.queryAll<{ key: string }>(
      `SELECT DISTINCT ${tables.key} AS key FROM ${tables.sessions} WHERE updated_at > ?`,
      since.toISOString().replace('T', ' ').slice(0, -1),
    )
    const selectUsage = connection.prepare<SessionUsageRow>(buildOtlpSessionQuery(tables))
    for (let start = 0; start < recent.length; start += SESSIONS_PER_BATCH) {
      const keys = recent.slice(start, start + SESSIONS_PER_BATCH).map(({ key }) => key)
      yield selectUsage.all({ keys: JSON.stringify(keys) })
    }
  }
}

/** Joins only the earliest issue link of a session, so that the collector's sums count the session once. */
function buildOtlpSessionQuery(tables: RuntimeTables): string {
  const { links, id, key } = tables
  const isWanted = `session.${key} IN (SELECT value FROM json_each(:keys))`
  return `SELECT usage.*, project.name AS repositoryName, issue.issue_key AS issueKey, issue.title AS issueTitle,
      epic.issue_key AS epicKey, epic.title AS epicTitle, link.command
    FROM (
      SELECT sessionKey AS sessionId, model, max(projectId) AS projectId, ${SUM_USAGE_COLUMNS},
        sum(requestCount) AS requestCount,
        max(0, unixepoch(max(max(endedAt)) OVER parts) - unixepoch(min(min(startedAt)) OVER parts)) AS durationSeconds
      FROM (${selectModelUsage(tables, isWanted)}) AS usage GROUP BY sessionKey, ${BY_MODEL}
      WINDOW parts AS (PARTITION BY sessionKey, model)
    ) AS usage
    LEFT JOIN ${links} AS link
      ON link.rowid = (SELECT rowid FROM ${links} WHERE ${id} = sessionId ORDER BY linked_at, rowid LIMIT 1)
    LEFT JOIN repositories AS project ON project.id = projectId
    LEFT JOIN ivra_issue AS issue ON issue.id = link.ivra_issue_id
    LEFT JOIN ivra_issue AS epic ON epic.id = issue.parent_issue_id
    ORDER BY sessionId, model`
}
