import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { LogEntry } from '@shared/log-entry'

export interface LogFileLimits {
  /** The live file is put aside once it has reached this size. */
  maxFileSizeBytes: number
  /** The number of earlier files that are kept. */
  maxFiles: number
}

/** Writes entries as JSON lines to `current.log`, at once, so that the file is complete when the process dies. */
export class FileAppender {
  readonly #folder: string
  readonly #livePath: string
  #limits: LogFileLimits
  #currentBytes = 0
  #dirCreated = false

  constructor(folder: string, limits: LogFileLimits) {
    this.#folder = folder
    this.#livePath = join(folder, 'current.log')
    this.#limits = limits
  }

  configure(limits: LogFileLimits): void {
    this.#limits = limits
  }

  handleEntry(entry: LogEntry): void {
    const line = Buffer.from(`${JSON.stringify(entry)}\n`)
    this.ensureDir()
    try {
      appendFileSync(this.#livePath, line)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      // Someone has removed the folder while the application runs.
      this.#dirCreated = false
      this.ensureDir()
      appendFileSync(this.#livePath, line)
    }
    this.#currentBytes += line.length
    if (this.#currentBytes >= this.#limits.maxFileSizeBytes) this.rollover()
  }

  ensureDir(): void {
    if (this.#dirCreated) return
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    this.#currentBytes = statSync(this.#livePath, { throwIfNoEntry: false })?.size ?? 0
    this.#dirCreated = true
  }

  /** Puts the live file aside under the current time in seconds. */
  rollover(): void {
    const seconds = Math.floor(Date.now() / 1000)
    // Files put aside within one second are told apart by a second number.
    const latest = this.#filesPutAside().findLast((file) => file.seconds === seconds)
    const name = latest ? `${seconds}-${latest.copy + 1}.log` : `${seconds}.log`
    renameSync(this.#livePath, join(this.#folder, name))
    this.#currentBytes = 0
    this.pruneOldest()
  }

  pruneOldest(): void {
    const files = this.#filesPutAside()
    for (const { name } of files.slice(0, Math.max(0, files.length - this.#limits.maxFiles))) {
      rmSync(join(this.#folder, name))
    }
  }

  /** Oldest first. */
  #filesPutAside(): { name: string; seconds: number; copy: number }[] {
    return readdirSync(this.#folder)
      .flatMap((name) => {
        const [, seconds, copy = 0] = /^(\d+)(?:-(\d+))?\.log$/.exec(name) ?? []
        return seconds === undefined ? [] : [{ name, seconds: Number(seconds), copy: Number(copy) }]
      })
      .sort((a, b) => a.seconds - b.seconds || a.copy - b.copy)
  }
}
