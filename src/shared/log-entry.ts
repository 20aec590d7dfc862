export interface LogEntry {
  /** ISO 8601 in UTC with milliseconds. */
  timestamp: string
  level: 'debug' | 'info' | 'warn' | 'error'
  category: string
  subcategory: string
  message: string
  data?: unknown
  error?: string
  durationMs?: number
}
