/** A line of a Claude Code transcript. Any field may be missing or of another type. */
export interface TranscriptLine {
  type?: unknown
  timestamp?: unknown
  cwd?: unknown
  gitBranch?: unknown
  message?: unknown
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

export function blockTypeOf(block: unknown): string {
  return asText(asObject(block)?.type) ?? 'unknown'
}
