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

/** The number of entries that the main process's log buffer and the console keep. */
export const LOG_BUFFER_CAPACITY = 5000
