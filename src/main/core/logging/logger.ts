import type { LogEntry } from '@shared/log-entry'

export interface LogSink {
  append(entry: LogEntry): void
}

/** Chatty steps that would push everything else out of the log; their errors are still recorded. */
const SUPPRESSED_LOG_PAIRS = new Set([
  'dispatch/issue-workflow',
  'dispatch/select',
  'dispatch/plan',
  'resume/scan',
  'resume/candidates',
])

let sink: LogSink | undefined

/** Until this is called, every entry is dropped. */
export function initLogger(newSink: LogSink | undefined): void {
  sink = newSink
}

type Write = (category: string, subcategory: string, message: string, data?: unknown) => void

function record(level: 'debug' | 'info' | 'warn'): Write {
  return (category, subcategory, message, data) => {
    if (!sink || SUPPRESSED_LOG_PAIRS.has(`${category}/${subcategory}`)) return
    const timestamp = new Date().toISOString()
    sink.append({ timestamp, level, category, subcategory, message, ...(data !== undefined && { data }) })
    if (level === 'debug' && process.env.IVRA_LOG_LEVEL === 'debug') {
      process.stdout.write(`[${category}/${subcategory}] ${message}\n`)
    }
  }
}

const debug = record('debug')
const info = record('info')
const warn = record('warn')

function error(category: string, subcategory: string, message: string, cause?: unknown): void {
  const timestamp = new Date().toISOString()
  sink?.append({
    timestamp,
    level: 'error',
    category,
    subcategory,
    message,
    ...(cause !== undefined && { error: errorText(cause) }),
  })
}

/** An error as the log keeps it: its message, a line break and its stack trace. */
export function errorText(cause: unknown): string {
  return cause instanceof Error ? `${cause.message}\n${cause.stack ?? ''}` : String(cause)
}

export const logger = { debug, info, warn, error }
