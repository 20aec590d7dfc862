/** A line of a Claude Code transcript. Any field may be missing or of another type. */
export interface TranscriptLine {
  type?: unknown
  timestamp?: unknown
  cwd?: unknown
  gitBranch?: unknown
  message?: unknown
  sessionId?: unknown
  /** The session that a copied response was made in. */
  requestSessionId?: unknown
  /** The name of the model that Claude Code asked for and accounts the response under. */
  requestedModel?: unknown
  /** The account so far, by model. Only on lines of the type "cost-state". */
  modelUsage?: unknown
  /** In milliseconds. On the same lines, the start of the first process whose usage is included. */
  startTime?: unknown
}

export function asText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

export function asObject(value: unknown): Record<string, unknown> | undefined {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export function countOf(value: unknown): number {
  return Number.isSafeInteger(value) ? Math.max(0, value as number) : 0
}

export function blockTypeOf(block: unknown): string {
  return asText(asObject(block)?.type) ?? 'unknown'
}
