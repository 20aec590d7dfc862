import { type FSWatcher, watch } from 'node:fs'
import { stat } from 'node:fs/promises'
import { readJsonLines } from '@main/core/files/json-lines'
import { isChatMessage, type TranscriptRecord } from './claude-transcript'

const READ_DELAY_MS = 30
const POLL_MS = 500

/** Follows a transcript while Claude Code appends to it, and emits each new message. The file need not exist yet. */
export class JsonlTailer {
  readonly path: string
  readonly #emit: (record: TranscriptRecord) => void
  readonly #poll: NodeJS.Timeout
  #offset: number
  #watcher: FSWatcher | undefined
  #readTimer: NodeJS.Timeout | undefined
  #reading = Promise.resolve()
  #isStopped = false

  /** `offset` is the first byte that has not been shown yet. */
  constructor(path: string, offset: number, emit: (record: TranscriptRecord) => void) {
    this.path = path
    this.#offset = offset
    this.#emit = emit
    // Polling finds the file when it is created or replaced, and stands in where watching does not work.
    this.#poll = setInterval(() => this.#scheduleRead(), POLL_MS)
    this.#scheduleRead()
  }

  /** Everything before this byte has been emitted. */
  get offset(): number {
    return this.#offset
  }

  /** Stops after one last read. */
  stop(): Promise<void> {
    if (this.#isStopped) return this.#reading
    this.#isStopped = true
    clearInterval(this.#poll)
    clearTimeout(this.#readTimer)
    this.#watcher?.close()
    return this.#read()
  }

  #scheduleRead(): void {
    this.#readTimer ??= setTimeout(() => {
      this.#readTimer = undefined
      void this.#read()
    }, READ_DELAY_MS)
  }

  #read(): Promise<void> {
    this.#reading = this.#reading.then(() => this.#emitNewLines()).catch(() => {})
    return this.#reading
  }

  async #emitNewLines(): Promise<void> {
    const { size } = await stat(this.path)
    this.#watch()
    if (size < this.#offset) this.#offset = 0
    if (size === this.#offset) return
    for await (const { record, end, isUnfinished } of readJsonLines<TranscriptRecord>(this.path, this.#offset)) {
      if (isUnfinished) return
      this.#offset = end
      if (record && isChatMessage(record)) this.#emit(record)
    }
  }

  #watch(): void {
    if (this.#watcher || this.#isStopped) return
    try {
      this.#watcher = watch(this.path, () => this.#scheduleRead()).on('error', () => {})
    } catch {
      // For example, the system has no watches left.
    }
  }
}
