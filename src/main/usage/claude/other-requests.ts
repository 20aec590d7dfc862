import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { localDateText } from '@shared/local-date'
import {
  cacheHitRate,
  mapTokenKinds,
  OTHER_REQUESTS_ID,
  TOKEN_KINDS,
  type TokenCounts,
  totalInputTokens,
} from '@shared/token-counts'
import { RUNTIME_TABLES, selectTokenSums, selectTokens } from '../runtime-tables'
import { type ProcessAccount, subtract, type Usage } from './account'
import { requestListCost } from './list-cost'

const TOLERANCE_USD = 1e-6
const FAMILY = 'session_id IN (SELECT session_id FROM claude_session WHERE parent_session_id = :sessionId)'
const IS_OTHER = `message_id GLOB '${OTHER_REQUESTS_ID}*'`
const SUMS = `${selectTokenSums(RUNTIME_TABLES.claude)}, total(list_cost_usd) AS costUsd`

/**
 * Stores what Claude Code's accounts have beyond the requests in the transcripts, such as web searches, compactions and
 * the rest of interrupted answers: one row for each model and day, in the place of a request. The stored requests of a
 * session and its sub-agents then add up to the accounts.
 */
export function storeOtherRequests(
  connection: DatabaseConnection,
  sessionId: string,
  processes: readonly ProcessAccount[],
): void {
  priceOldRequests(connection, sessionId)
  const takenAt = processes.at(-1)?.takenAt
  if (!takenAt) return
  inTransaction(connection, () => {
    const others = new Map<string, Usage>()
    for (const process of processes) {
      for (const [model, rest] of findRest(connection, sessionId, process)) {
        const sum = others.get(model)
        const add = (kind: keyof Usage) => rest[kind] + (sum?.[kind] ?? 0)
        others.set(model, { ...mapTokenKinds(add), costUsd: add('costUsd') })
      }
    }
    for (const [model, rest] of others) storeRest(connection, { sessionId, model, takenAt, rest })
    // The reports leave out sessions without these times. A transcript has no request when its only answer was stopped.
    connection.run(
      `UPDATE claude_session SET first_request_start_at = coalesce(first_request_start_at, ?), last_request_end_at = ?
       WHERE session_id = ? AND request_count = 0 AND session_id IN (SELECT session_id FROM claude_request)`,
      ...[takenAt, takenAt, sessionId],
    )
  })
}

/** By model, what a process has counted beyond the stored requests of its time. */
function findRest(connection: DatabaseConnection, sessionId: string, process: ProcessAccount): [string, Usage][] {
  const { byModel, startedAt, coversUntil } = process
  const covered = { sessionId, startedAt, coversUntil }
  const isCovered = `${FAMILY} AND timestamp >= :startedAt AND timestamp < :coversUntil AND NOT ${IS_OTHER}`
  const counted = new Map(
    connection
      .prepare<Usage & { model: string }>(
        `SELECT model, ${SUMS} FROM claude_request AS request WHERE ${isCovered} GROUP BY model`,
      )
      .all(covered)
      .map((usage) => [usage.model, usage]),
  )
  // Old versions of Claude Code do not write under which name they account for a response.
  const hasOtherNames = [...counted.keys()].some((model) => !Object.hasOwn(byModel, model))

  return Object.entries(byModel).flatMap(([model, total]) => {
    const own = counted.get(model)
    if (!own) return hasOtherNames ? [] : [[model, total]]
    const rest = subtract(total, own)
    const missingUsd = total.costUsd - own.costUsd
    // Claude Code 2.1.301 and older accounts for cache writes without their lifetimes. A newer one may have gone on.
    const hasLifetimes = total.cacheWrite5mTokens + total.cacheWrite1hTokens >= total.cacheWriteTokens
    const kinds = TOKEN_KINDS.filter((kind) => hasLifetimes || !/^cacheWrite(5m|1h)/.test(kind))
    const isComplete = kinds.every((kind) => total[kind] === own[kind])
    // Requests that the account does not have yet, or never will, say nothing about the prices.
    const isComparable = own.costUsd > 0 && kinds.every((kind) => total[kind] >= own[kind])
    if (isComparable && (isComplete || missingUsd < 0) && Math.abs(missingUsd) > TOLERANCE_USD) {
      // Ivra does not know the model's prices.
      const factor = total.costUsd / (own.costUsd + requestListCost(rest, model))
      connection
        .prepare(
          `UPDATE claude_request SET list_cost_usd = list_cost_usd * :factor WHERE ${isCovered} AND model = :model`,
        )
        .run({ ...covered, model, factor })
      rest.costUsd = total.costUsd - own.costUsd * factor
    }
    return [[model, rest]]
  })
}

/** Prices what an older version of Ivra has stored and the transcripts no longer hold. */
function priceOldRequests(connection: DatabaseConnection, sessionId: string): void {
  const unpriced = connection
    .prepare<TokenCounts & { id: number; model: string }>(
      `SELECT id, model, ${selectTokens(RUNTIME_TABLES.claude)} FROM claude_request AS request
       WHERE ${FAMILY} AND list_cost_usd IS NULL`,
    )
    .all({ sessionId })
  if (unpriced.length === 0) return
  inTransaction(connection, () => {
    for (const { id, model, ...tokens } of unpriced) {
      connection.run('UPDATE claude_request SET list_cost_usd = ? WHERE id = ?', requestListCost(tokens, model), id)
    }
  })
}

interface Rest {
  sessionId: string
  model: string
  takenAt: string
  rest: Usage
}

/** Stores the part of `rest` that was not stored on earlier days, under the present day. */
function storeRest(connection: DatabaseConnection, { sessionId, model, takenAt, rest }: Rest): void {
  const ofModel = `${OTHER_REQUESTS_ID}/${model}/`
  const messageId = ofModel + localDateText(new Date(takenAt))
  const earlier = connection.queryOne<Usage>(
    `SELECT ${SUMS} FROM claude_request AS request
     WHERE session_id = ? AND substr(message_id, 1, ?) = ? AND message_id <> ?`,
    ...[sessionId, ofModel.length, ofModel, messageId],
  )
  const today = subtract(rest, earlier)
  connection.run('DELETE FROM claude_request WHERE session_id = ? AND message_id = ?', sessionId, messageId)
  if (today.costUsd < TOLERANCE_USD && totalInputTokens(today) + today.outputTokens === 0) return
  connection.run(
    `INSERT INTO claude_request (session_id, "index", message_id, timestamp, model, input_tokens, output_tokens,
       cache_write_tokens, cache_write_5m_tokens, cache_write_1h_tokens, cache_read_tokens, total_input_tokens, hit_rate,
       list_cost_usd)
     VALUES (?, 0, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ...[sessionId, messageId, takenAt, model, ...TOKEN_KINDS.map((kind) => today[kind])],
    ...[totalInputTokens(today), cacheHitRate(today), today.costUsd],
  )
}
