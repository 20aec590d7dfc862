import { LOG_BUFFER_CAPACITY, type LogEntry } from '@shared/log-entry'
import { errorText, type LogSink } from './logger'
import type { StartupLog } from './startup-log'

const MAX_TEXT_LENGTH = 1000
const MAX_DATA_LENGTH = 4000

/** `shortened` is the entry as the buffer keeps it. */
type Listener = (entry: LogEntry, shortened: LogEntry) => void

/** Keeps the latest entries and hands each one on as it arrives. */
export class LogBuffer implements LogSink {
  readonly #startupLog: StartupLog
  readonly #listeners: Listener[] = []
  #entries: LogEntry[] = []
  #failureNoted = false

  constructor(startupLog: StartupLog) {
    this.#startupLog = startupLog
  }

  /** Never throws: a logging failure must not replace the caller's error or interrupt a shutdown. */
  append(entry: LogEntry): void {
    if (this.#entries.length >= LOG_BUFFER_CAPACITY) this.#entries.shift()
    const shortened = entry.data === undefined ? entry : { ...entry, data: shortenData(entry.data) }
    this.#entries.push(shortened)
    for (const listener of this.#listeners) {
      try {
        listener(entry, shortened)
      } catch (error) {
        this.#noteFailure(error)
      }
    }
  }

  /** Oldest first. The list goes on changing; keep a copy. */
  getEntries(): readonly LogEntry[] {
    return this.#entries
  }

  addListener(listener: Listener): void {
    this.#listeners.push(listener)
  }

  clear(): void {
    this.#entries = []
  }

  #noteFailure(error: unknown): void {
    // A full disk fails every entry; one line says it all.
    if (this.#failureNoted) return
    this.#failureNoted = true
    this.#startupLog.log(`LOGGING: an entry could not be written or shown: ${errorText(error)}`)
  }
}

/** Thousands of entries with whole tool answers would hold hundreds of megabytes. */
function shortenData(data: unknown): unknown {
  try {
    const json = JSON.stringify(data, (_key, value) =>
      typeof value === 'string' ? cut(value, MAX_TEXT_LENGTH) : value,
    )
    // Parsing copies the texts: a slice alone would keep its whole original in memory.
    return JSON.parse(json.length > MAX_DATA_LENGTH ? JSON.stringify(cut(json, MAX_DATA_LENGTH)) : json)
  } catch {
    return data // Circular, or no JSON value.
  }
}

function cut(text: string, length: number): string {
  return text.length > length
    ? `${text.slice(0, length)}… (${text.length - length} more characters in the log file)`
    : text
}
