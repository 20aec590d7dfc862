import type { DatabaseConnection } from '@main/core/database/connection'
import { sumTokens, TOTAL_SESSION_ID, type TokenCounts } from '@shared/token-counts'
import { type RuntimeTables, selectTokenSums, selectTokens } from '../runtime-tables'

interface SessionSummary extends TokenCounts {
  sessionId: string
  requestCount: number
  firstRequestAt: string
  lastRequestAt: string
}

/** The stored figures of a session and its sub-agents. The last summary holds the totals. */
export function buildCostResponse(connection: DatabaseConnection, tables: RuntimeTables, sessionId: string) {
  const { sessions, requests, id, key } = tables
  const fromRequests = `FROM ${sessions} AS session JOIN ${requests} AS request USING (${id}) WHERE session.${key} = ?`
  const subagentColumns =
    tables.runtime === 'claude' ? 'subagent_type AS subagentType, subagent_description AS subagentDescription,' : ''

  const times = connection.queryOne<{ startedAt: string; endedAt: string; durationSeconds: number }>(
    `SELECT started_at AS startedAt, ended_at AS endedAt, duration_seconds AS durationSeconds
     FROM ${sessions} WHERE ${id} = ?`,
    sessionId,
  )
  const summaries = connection.queryAll<SessionSummary>(
    `SELECT ${id} AS sessionId, session.${key} AS parentSessionId, ${subagentColumns} session.model,
       ${selectTokenSums(tables)}, count(*) AS requestCount, min(timestamp) AS firstRequestAt,
       max(timestamp) AS lastRequestAt
     ${fromRequests} GROUP BY ${id}`,
    sessionId,
  )
  return {
    parentSessionId: sessionId,
    ...times,
    sessionSummaries: [...summaries, totalOf(summaries)],
    requests: connection.queryAll<TokenCounts>(
      `SELECT ${id} AS sessionId, "index", message_id AS messageId, timestamp, request.model,
         ${selectTokens(tables)}
       ${fromRequests} ORDER BY timestamp, "index"`,
      sessionId,
    ),
  }
}

function totalOf(summaries: SessionSummary[]): SessionSummary {
  const times = summaries.flatMap(({ firstRequestAt, lastRequestAt }) => [firstRequestAt, lastRequestAt]).sort()
  return {
    sessionId: TOTAL_SESSION_ID,
    ...sumTokens(summaries),
    requestCount: summaries.reduce((sum, { requestCount }) => sum + requestCount, 0),
    firstRequestAt: times[0] ?? '',
    lastRequestAt: times.at(-1) ?? '',
  }
}
