import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import { watchWorkingFiles } from './watch-working-files'

/** Watches miss a few things, such as an edit of the user's global ignore file, so a status is read this often anyway. */
export const MAX_STATUS_AGE_MS = 5 * 60_000
const MAX_WATCH_PAUSE_MS = 60_000

/**
 * Knows whether a worktree's status may have changed since it was last read, so that git need not run while nothing
 * happens. Whenever the files are not watched, the answer is yes.
 */
export class ChangeTracker {
  readonly #path: string
  readonly #onDue: () => void
  #watch: { stop(): void; isReady: boolean; startedAt: number } | undefined
  /** The time of the last status reading; undefined once files may have changed since. */
  #readAt: number | undefined
  #pause = 0
  #nextWatchAt = 0

  constructor(path: string, onDue: () => void) {
    this.#path = path
    this.#onDue = onDue
  }

  get isDue(): boolean {
    return this.#readAt === undefined || performance.now() - this.#readAt >= MAX_STATUS_AGE_MS
  }

  /** Starts watching the files, unless they have changed too recently. Never rejects. */
  async watch(): Promise<void> {
    if (this.#watch || performance.now() < this.#nextWatchAt) return
    const { ready, stop } = watchWorkingFiles(this.#path, () => this.markFilesChanged())
    const watch = { stop, isReady: false, startedAt: performance.now() }
    this.#watch = watch
    try {
      await ready
      watch.isReady = true
    } catch (error) {
      if (this.#watch !== watch) return
      logger.debug('git', 'fs-watch', `Polling ${this.#path}, which cannot be watched: ${errorMessageOf(error)}`)
      this.#watch = undefined
      this.#nextWatchAt = performance.now() + MAX_STATUS_AGE_MS
    }
  }

  /** Call this before git starts, so that a change during the reading makes the worktree due again. */
  markRead(): void {
    if (this.#watch?.isReady) this.#readAt = performance.now()
  }

  markDue(): void {
    this.#readAt = undefined
    this.#onDue()
  }

  /** Call it also when files become tracked or ignored, since that decides which folders are watched. */
  markFilesChanged(): void {
    if (this.#watch) {
      // Starting a watch costs more than a reading, so back off while somebody works in the worktree.
      const wasBrief = performance.now() - this.#watch.startedAt < MAX_WATCH_PAUSE_MS
      this.#pause = wasBrief ? Math.min(2 * this.#pause + 1000, MAX_WATCH_PAUSE_MS) : 0
      this.#nextWatchAt = performance.now() + this.#pause
      this.dispose()
    }
    this.markDue()
  }

  dispose(): void {
    this.#watch?.stop()
    this.#watch = undefined
  }
}
