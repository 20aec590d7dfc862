import type { DatabaseConnection } from '@main/core/database/connection'
import { cacheHitRate, sumTokens, totalInputTokens } from '@shared/token-counts'
import { storeInSteps } from '../store-in-steps'
import type { AnalyzedRequest, SessionAnalysis } from './analyze-transcript'
import type { SubagentTranscript } from './find-transcripts'
import { requestListCost } from './list-cost'

export interface SessionOwner {
  /** Empty keeps the stored one. */
  projectId: string
  /** The session's own id, unless it is a sub-agent. */
  parentSessionId: string
  subagent?: SubagentTranscript
}

/** Idempotent. Requests that are no longer in the transcript stay stored. */
export async function storeSessionAnalysis(
  connection: DatabaseConnection,
  analysis: SessionAnalysis,
  owner: SessionOwner,
): Promise<void> {
  const start = performance.now()
  upsertClaudeSession(connection, analysis, owner)
  await upsertClaudeRequests(connection, analysis)
  const sql = 'UPDATE claude_session SET ingestion_duration = ? WHERE session_id = ?'
  connection.run(sql, Math.round(performance.now() - start), analysis.sessionId)
}

function upsertClaudeSession(connection: DatabaseConnection, analysis: SessionAnalysis, owner: SessionOwner): void {
  const { requests } = analysis
  const totals = sumTokens(requests)
  const [first, last] = [requests[0], requests.at(-1)]
  const endOf = (request?: AnalyzedRequest) => request?.lines.at(-1)?.timestamp || null
  const refreshed = {
    file_path: analysis.filePath,
    ...timeSpanOf(requests),
    request_count: requests.length,
    input_tokens: totals.inputTokens,
    output_tokens: totals.outputTokens,
    cache_write_tokens: totals.cacheWriteTokens,
    cache_write_5m_tokens: totals.cacheWrite5mTokens,
    cache_write_1h_tokens: totals.cacheWrite1hTokens,
    cache_read_tokens: totals.cacheReadTokens,
    total_input_tokens: totalInputTokens(totals),
    cache_hit_rate: cacheHitRate(totals),
    model: first?.model ?? '',
    first_request_start_at: first?.requestStartAt ?? null,
    first_request_end_at: endOf(first),
    last_request_start_at: last?.requestStartAt ?? null,
    last_request_end_at: endOf(last),
    parent_session_id: owner.parentSessionId,
    subagent_type: owner.subagent?.agentType ?? null,
    subagent_description: owner.subagent?.description ?? null,
    last_ingested_at: new Date().toISOString(),
  }
  const columns = Object.keys(refreshed)
  // An emptied transcript, or one without requests, must not erase the times by which the reports find the session.
  connection.run(
    `INSERT INTO claude_session (session_id, cwd, git_branch, repository_window_id, ${columns})
     VALUES (?, ?, ?, ?, ${columns.map(() => '?')})
     ON CONFLICT (session_id) DO UPDATE SET ${columns.map((column) => `${column} = coalesce(excluded.${column}, ${column})`)},
       repository_window_id = coalesce(nullif(excluded.repository_window_id, ''), repository_window_id),
       updated_at = datetime('now')
     WHERE excluded.request_count > 0 OR request_count = 0`,
    ...[analysis.sessionId, analysis.cwd, analysis.gitBranch, owner.projectId, ...Object.values(refreshed)],
  )
}

function timeSpanOf(requests: AnalyzedRequest[]) {
  const times = requests.map(({ timestamp }) => Date.parse(timestamp)).filter(Number.isFinite)
  if (times.length === 0) return { started_at: null, ended_at: null, duration_seconds: 0 }
  const earliest = times.reduce((a, b) => Math.min(a, b))
  const latest = times.reduce((a, b) => Math.max(a, b))
  return {
    started_at: new Date(earliest).toISOString(),
    ended_at: new Date(latest).toISOString(),
    duration_seconds: Math.round((latest - earliest) / 1000),
  }
}

function upsertClaudeRequests(connection: DatabaseConnection, { sessionId, requests }: SessionAnalysis): Promise<void> {
  const findStored = connection.prepare<Record<'id' | 'index' | 'lines' | 'total' | 'output' | 'isPriced', number>>(
    `SELECT id, "index", cum_total_input_tokens AS total, output_tokens AS output, list_cost_usd IS NOT NULL AS isPriced,
       (SELECT count(*) FROM claude_request_line WHERE claude_request_id = request.id) AS lines
     FROM claude_request AS request WHERE session_id = ? AND message_id = ?`,
  )
  const upsert = connection.prepare(
    `INSERT INTO claude_request (session_id, "index", message_id, timestamp, model, input_tokens, output_tokens,
       cache_write_tokens, cache_write_5m_tokens, cache_write_1h_tokens, cache_read_tokens, total_input_tokens, hit_rate,
       cum_cache_write_tokens, cum_cache_read_tokens, cum_total_input_tokens, list_cost_usd)
     VALUES (:sessionId, :index, :messageId, :timestamp, :model, :inputTokens, :outputTokens,
       :cacheWriteTokens, :cacheWrite5mTokens, :cacheWrite1hTokens, :cacheReadTokens, :totalInputTokens, :hitRate,
       :cumCacheWriteTokens, :cumCacheReadTokens, :cumTotalInputTokens, :listCost)
     ON CONFLICT (session_id, message_id) DO UPDATE SET "index" = excluded."index", model = excluded.model,
       output_tokens = max(output_tokens, excluded.output_tokens), list_cost_usd = excluded.list_cost_usd,
       cum_cache_write_tokens = excluded.cum_cache_write_tokens, cum_cache_read_tokens = excluded.cum_cache_read_tokens,
       cum_total_input_tokens = excluded.cum_total_input_tokens`,
  )
  const deleteLines = connection.prepare('DELETE FROM claude_request_line WHERE claude_request_id = ?')
  const insertLine = connection.prepare(
    `INSERT INTO claude_request_line (claude_request_id, line_index, timestamp, content_types, content_count)
     VALUES (?, ?, ?, ?, ?)`,
  )

  return storeInSteps(connection, requests, (request) => {
    const { index, messageId, lines, cumTotalInputTokens, outputTokens } = request
    const stored = findStored.get(sessionId, messageId)
    // A growing transcript is ingested again and again, and only its end changes.
    const isSame = stored?.index === index && stored.lines === lines.length && stored.total === cumTotalInputTokens
    if (isSame && stored.isPriced && stored.output >= outputTokens) return

    const { lastInsertRowid } = upsert.run({
      ...request,
      sessionId,
      totalInputTokens: totalInputTokens(request),
      hitRate: cacheHitRate(request),
      listCost: requestListCost(request, request.model, request),
    })
    if (stored) deleteLines.run(stored.id)
    for (const [position, { timestamp, contentTypes }] of lines.entries()) {
      const types = JSON.stringify(contentTypes)
      insertLine.run(stored?.id ?? lastInsertRowid, position, timestamp, types, contentTypes.length)
    }
  })
}
