import type { AgentRuntime } from '@shared/agent-sessions'
import { TOKEN_KINDS, type TokenCounts } from '@shared/token-counts'

/** The tables of a runtime's usage, and the mapping of their columns to the fields that all reports share. */
export interface RuntimeTables {
  runtime: AgentRuntime
  sessions: string
  requests: string
  /**
   * The columns of `requests` summed by session, `model` and quarter of an hour, with a `request_count`. Triggers update
   * it. `time` is in Unix seconds, or 0 when unknown.
   */
  requestSums: string
  links: string
  /** The column with the session's id, in all of these tables. */
  id: string
  /** The column of `sessions` that a session has in common with its sub-agents. */
  key: string
  /** SQL expressions over a row of `requests` or `requestSums`, aliased `request`. */
  tokens: TokenCounts<string>
  recordedCost: string
  /** The request's cost at Anthropic's list prices; 0 or null when unknown. */
  listCost: string
}

export const RUNTIME_TABLES: Record<AgentRuntime, RuntimeTables> = {
  claude: {
    runtime: 'claude',
    sessions: 'claude_session',
    requests: 'claude_request',
    requestSums: 'claude_request_sum',
    links: 'ivra_issue_claude_session',
    id: 'session_id',
    key: 'parent_session_id',
    tokens: {
      inputTokens: 'request.input_tokens',
      outputTokens: 'request.output_tokens',
      cacheWriteTokens: 'request.cache_write_tokens',
      cacheWrite5mTokens: 'request.cache_write_5m_tokens',
      cacheWrite1hTokens: 'request.cache_write_1h_tokens',
      cacheReadTokens: 'request.cache_read_tokens',
    },
    recordedCost: '0',
    // Costs that are cleared leave a tiny remainder in the stored sums, which would pass for a known cost.
    listCost: 'iif(request.list_cost_usd > 1e-9, request.list_cost_usd, 0)',
  },
  codex: {
    runtime: 'codex',
    sessions: 'codex_session',
    requests: 'codex_request',
    // No stored sums: the input is floored at 0 for each request.
    requestSums: '(SELECT *, coalesce(unixepoch(timestamp), 0) AS time, 1 AS request_count FROM codex_request)',
    links: 'ivra_issue_codex_session',
    id: 'thread_id',
    key: 'thread_id',
    // Codex's input includes the cached tokens, and its output the reasoning tokens.
    tokens: {
      inputTokens: 'max(0, request.input_tokens - request.cached_input_tokens)',
      outputTokens: 'request.output_tokens',
      cacheWriteTokens: '0',
      cacheWrite5mTokens: '0',
      cacheWrite1hTokens: '0',
      cacheReadTokens: 'request.cached_input_tokens',
    },
    recordedCost: '0',
    listCost: '0',
  },
  opencode: {
    runtime: 'opencode',
    sessions: 'opencode_session',
    requests: 'opencode_request',
    requestSums: 'opencode_request_sum',
    links: 'ivra_issue_opencode_session',
    id: 'session_id',
    key: 'session_id',
    tokens: {
      inputTokens: 'request.input_tokens',
      outputTokens: 'request.output_tokens + request.reasoning_output_tokens',
      cacheWriteTokens: 'request.cache_write_tokens',
      cacheWrite5mTokens: '0',
      cacheWrite1hTokens: '0',
      cacheReadTokens: 'request.cache_read_tokens',
    },
    recordedCost: 'request.cost_usd',
    listCost: '0',
  },
}

/** The select list of the six token counts of a `request` row, named as in `TokenCounts`. */
export function selectTokens({ tokens }: RuntimeTables): string {
  return TOKEN_KINDS.map((kind) => `${tokens[kind]} AS ${kind}`).join(', ')
}

/** The select list of the six token sums over `request` rows, named as in `TokenCounts`. */
export function selectTokenSums({ tokens }: RuntimeTables): string {
  return TOKEN_KINDS.map((kind) => `sum(${tokens[kind]}) AS ${kind}`).join(', ')
}

/**
 * Groups the rows of `selectModelUsage`, aliased `usage`, by model. Rows with a known cost are summed apart, since other
 * usage of the same model is yet to be priced.
 */
export const BY_MODEL = 'usage.model, usage.runtime, usage.costUsd > 0, usage.listCostUsd > 0'

/** The select list that sums the tokens and costs of the rows of `selectModelUsage`. */
export const SUM_USAGE_COLUMNS = [
  'usage.runtime',
  ...TOKEN_KINDS.map((kind) => `sum(${kind}) AS ${kind}`),
  'total(costUsd) AS costUsd',
  'total(listCostUsd) AS listCostUsd',
].join(', ')

/**
 * A query for the usage of the rows of the session table, aliased `session`, that meet `condition`. A session can have
 * several rows for one model, so callers add them up.
 */
export function selectModelUsage(tables: RuntimeTables, condition: string): string {
  const { runtime, sessions, requestSums, id, key, recordedCost, listCost } = tables
  // CROSS JOIN makes SQLite look the sessions up first.
  return `SELECT '${runtime}' AS runtime, session.${key} AS sessionKey, session.repository_window_id AS projectId, session.merged_prs AS mergedPrs,
      session.first_request_start_at AS startedAt, session.last_request_end_at AS endedAt, request.model, request.time,
      request.request_count AS requestCount, ${selectTokens(tables)}, ${recordedCost} AS costUsd,
      ${listCost} AS listCostUsd
    FROM ${sessions} AS session CROSS JOIN ${requestSums} AS request USING (${id})
    WHERE request.request_count > 0 AND ${condition}`
}
