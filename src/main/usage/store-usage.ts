import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'
import type { RuntimeTables } from './runtime-tables'
import { storeInSteps } from './store-in-steps'

type Row = Record<string, SqlValue>

/** One session of Codex or OpenCode. Keys in snake case are columns. */
export interface SessionUsage {
  id: string
  cwd: string
  startedAt: string | null
  /** The session's columns that only this runtime has, and its model. */
  columns: Row
  requests: RequestUsage[]
}

export interface RequestUsage {
  messageId: string
  /** ISO 8601, or empty when unknown. */
  startedAt: string
  endedAt: string
  /** Columns that keep the value stored first. */
  names: Row
  /** Summed up in the session's columns of the same names. */
  tokens: Record<string, number>
  costUsd?: number
}

/**
 * Writes the session's row and its requests. What the session's tab has stored (directory, tab, title, and the project
 * when `projectId` is empty) stays. Gives the end time of the last request.
 */
export async function storeUsage(
  connection: DatabaseConnection,
  { sessions, requests: requestTable, id }: RuntimeTables,
  usage: SessionUsage,
  projectId: string,
): Promise<string | undefined> {
  const began = performance.now()
  const { requests, startedAt } = usage
  const [first, last] = [requests[0], requests.at(-1)]
  const times = requests.flatMap((each) => [each.startedAt, each.endedAt].map(Date.parse)).filter(Number.isFinite)
  const [earliest, latest] = [times.sort((a, b) => a - b)[0] ?? 0, times.at(-1)]
  const totals: Record<string, number> = {}
  for (const [name, count] of requests.flatMap(({ tokens }) => Object.entries(tokens))) {
    totals[name] = (totals[name] ?? 0) + count
  }

  const changing = {
    ...usage.columns,
    ...totals,
    started_at: startedAt,
    ended_at: latest === undefined ? startedAt : new Date(latest).toISOString(),
    duration_seconds: Math.round(((latest ?? 0) - earliest) / 1000),
    request_count: requests.length,
    first_request_start_at: first?.startedAt || startedAt,
    first_request_end_at: first?.endedAt || null,
    last_request_start_at: last?.startedAt || null,
    last_request_end_at: last?.endedAt || null,
    ...(projectId && { repository_window_id: projectId }),
  }
  upsert(connection, sessions, { [id]: usage.id }, { cwd: usage.cwd }, changing)
  await storeInSteps(connection, [...requests.entries()], ([at, request]) => {
    const { messageId, startedAt, names, tokens, costUsd = null } = request
    const key = { [id]: usage.id, message_id: messageId }
    upsert(
      connection,
      requestTable,
      key,
      { timestamp: startedAt, ...names },
      { index: at + 1, ...tokens, cost_usd: costUsd },
    )
  })
  connection.run(
    `UPDATE ${sessions} SET last_ingested_at = ?, ingestion_duration = ?, updated_at = datetime('now') WHERE ${id} = ?`,
    ...[new Date().toISOString(), Math.round(performance.now() - began), usage.id],
  )
  return last?.endedAt || undefined
}

/** `initial` is written only into a new row. */
function upsert(connection: DatabaseConnection, table: string, key: Row, initial: Row, changing: Row): void {
  const row = { ...key, ...initial, ...changing }
  const quoted = (fields: Row) => Object.keys(fields).map((column) => `"${column}"`)
  connection.run(
    `INSERT INTO ${table} (${quoted(row)}) VALUES (${quoted(row).map(() => '?')})
     ON CONFLICT (${quoted(key)}) DO UPDATE SET ${quoted(changing).map((column) => `${column} = excluded.${column}`)}`,
    ...Object.values(row),
  )
}
