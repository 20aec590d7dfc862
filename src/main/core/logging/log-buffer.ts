import type { LogEntry } from '@shared/log-entry'
import { errorText, type LogSink } from './logger'
import type { StartupLog } from './startup-log'

const LOG_BUFFER_CAPACITY = 5000

/** Keeps the latest entries and hands each one on as it arrives. */
export class LogBuffer implements LogSink {
  readonly #capacity: number
  readonly #startupLog: StartupLog | undefined
  readonly #listeners: ((entry: LogEntry) => void)[] = []
  #entries: LogEntry[] = []
  #failureNoted = false

  constructor({ capacity = LOG_BUFFER_CAPACITY, startupLog }: { capacity?: number; startupLog?: StartupLog } = {}) {
    this.#capacity = capacity
    this.#startupLog = startupLog
  }

  /** Never throws: whoever logs has a failure of its own to deal with, or a shutdown to finish. */
  append(entry: LogEntry): void {
    if (this.#entries.length >= this.#capacity) this.#entries.shift()
    this.#entries.push(entry)
    for (const listener of this.#listeners) {
      try {
        listener(entry)
      } catch (error) {
        this.#noteFailure(error)
      }
    }
  }

  /** Oldest first. The list goes on changing; keep a copy. */
  getEntries(): readonly LogEntry[] {
    return this.#entries
  }

  addListener(listener: (entry: LogEntry) => void): void {
    this.#listeners.push(listener)
  }

  clear(): void {
    this.#entries = []
  }

  #noteFailure(error: unknown): void {
    // A full disk fails every entry; one line says it all.
    if (this.#failureNoted) return
    this.#failureNoted = true
    this.#startupLog?.log(`LOGGING: an entry could not be written or shown: ${errorText(error)}`)
  }
}
