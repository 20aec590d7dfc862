/** `cacheWriteTokens` is the total of cache writes; the 5m and 1h counts are the parts with a known lifetime. */
export type TokenCounts<Count = number> = Record<TokenKind, Count>
type TokenKind = (typeof TOKEN_KINDS)[number]

export const TOKEN_KINDS = [
  'inputTokens',
  'outputTokens',
  'cacheWriteTokens',
  'cacheWrite5mTokens',
  'cacheWrite1hTokens',
  'cacheReadTokens',
] as const

/** The session id of the summary that holds the totals of a session and its sub-agents. */
export const TOTAL_SESSION_ID = '__total__'

/** The start of the message ids of rows for costs that Claude Code counts although its transcripts have no request. */
export const OTHER_REQUESTS_ID = 'other-requests'

export function mapTokenKinds<Count>(count: (kind: TokenKind) => Count): TokenCounts<Count> {
  const counts = {} as TokenCounts<Count>
  for (const kind of TOKEN_KINDS) counts[kind] = count(kind)
  return counts
}

export function sumTokens(rows: readonly TokenCounts<number | bigint>[]): TokenCounts {
  const sums = mapTokenKinds(() => 0)
  for (const row of rows) for (const kind of TOKEN_KINDS) sums[kind] += Number(row[kind])
  return sums
}

type InputCounts = Pick<TokenCounts, 'inputTokens' | 'cacheWriteTokens' | 'cacheReadTokens'>

/** Everything that was sent to the model, cached or not. */
export function totalInputTokens({ inputTokens, cacheWriteTokens, cacheReadTokens }: InputCounts): number {
  return inputTokens + cacheWriteTokens + cacheReadTokens
}

/** The percentage of the input that was read from the prompt cache. */
export function cacheHitRate(tokens: InputCounts): number {
  const total = totalInputTokens(tokens)
  return total === 0 ? 0 : (tokens.cacheReadTokens / total) * 100
}
