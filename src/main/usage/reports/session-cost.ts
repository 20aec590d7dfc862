import type { DatabaseConnection } from '@main/core/database/connection'
import { sumTokens, TOTAL_SESSION_ID, type TokenCounts } from '@shared/token-counts'
import { type RuntimeTables, selectTokenSums, selectTokens } from '../runtime-tables'

interface SessionSummary extends TokenCounts {
  sessionId: string
  requestCount: number
  firstRequestAt: string
  lastRequestAt: string
}

const REQUESTS_PER_BATCH = 500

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
  const requestIds = connection
    .queryAll<{ id: number }>(`SELECT request.id ${fromRequests} ORDER BY timestamp, "index"`, sessionId)
    .map((request) => request.id)
  return {
    parentSessionId: sessionId,
    ...times,
    sessionSummaries: [...summaries, totalOf(summaries)],
    requestBatches: readRequests(connection, tables, requestIds),
  }
}

/** A long session has too many requests to read without letting other work run between the batches. */
function* readRequests(connection: DatabaseConnection, tables: RuntimeTables, requestIds: number[]) {
  const selectRequests = connection.prepare<TokenCounts>(
    `SELECT ${tables.id} AS sessionId, "index", message_id AS messageId, timestamp, model, ${selectTokens(tables)},
       '${tables.runtime}' AS runtime, ${tables.recordedCost} AS costUsd, ${tables.listCost} AS listCostUsd
     FROM json_each(?) AS wanted CROSS JOIN ${tables.requests} AS request ON request.id = wanted.value ORDER BY wanted.key`,
  )
  for (let start = 0; start < requestIds.length; start += REQUESTS_PER_BATCH) {
    yield selectRequests.all(JSON.stringify(requestIds.slice(start, start + REQUESTS_PER_BATCH)))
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
