import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import { findTabBySession } from '@main/projects'
import type Database from 'better-sqlite3'
import { fuzzInterval, type Ingestion, type OnIngested } from '../ingestion'
import { RUNTIME_TABLES } from '../runtime-tables'
import { storeUsage } from '../store-usage'
import { analyzeOpenCodeSession, lastChangeOf, readDatabase, readDatabaseCopy } from './opencode-database'

interface Source {
  /** Noted at the registration, since the tab has given the session up by its last ingest. */
  projectId?: string
  /** The session's own data directory, in a sandbox. */
  baseDir?: string
  /** The last change of the session that is in our tables. */
  ingestedUpTo?: number
}

const POLL_INTERVAL_MS = 5000

/** Copies the usage of the tabs' sessions from OpenCode's database. It polls only while it follows a session. */
export class OpenCodeCostIngestionService implements Ingestion {
  readonly #connection: DatabaseConnection
  readonly #onIngested: OnIngested
  readonly #directory: string
  readonly #followed = new Map<string, Source>()
  readonly #turns = createTurns()
  #timer: NodeJS.Timeout | undefined

  constructor(connection: DatabaseConnection, onIngested: OnIngested, directory: string) {
    this.#connection = connection
    this.#onIngested = onIngested
    this.#directory = directory
  }

  register(sessionId: string, _directory: string, baseDir?: string): void {
    log('register', 'registering session for tailing', { sessionId, baseDir: baseDir ?? '(default)' })
    this.#followed.set(sessionId, { baseDir, projectId: this.#projectOf(sessionId) })
    this.#schedulePoll()
  }

  unregister(sessionId: string): void {
    log('unregister', 'unregistering session, final ingest', { sessionId })
    void this.reingest(sessionId)
    this.#followed.delete(sessionId)
  }

  reingest(sessionId: string): Promise<boolean> {
    return this.#ingest(sessionId, { ...this.#followed.get(sessionId), ingestedUpTo: undefined })
  }

  /** Ingests every followed session once more, and waits for all ingests. */
  async stop(): Promise<void> {
    log('stop', 'stopping ingestion service', { tailingCount: this.#followed.size })
    clearTimeout(this.#timer)
    for (const sessionId of [...this.#followed.keys()]) this.unregister(sessionId)
    await this.#turns('', async () => {})
  }

  #projectOf(sessionId: string): string | undefined {
    return findTabBySession(this.#connection, sessionId)?.repository_window_id
  }

  #schedulePoll(): void {
    if (this.#timer || this.#followed.size === 0) return
    this.#timer = setTimeout(async () => {
      for (const [sessionId, source] of this.#followed) await this.#ingest(sessionId, source)
      this.#timer = undefined
      this.#schedulePoll()
    }, fuzzInterval(POLL_INTERVAL_MS)).unref()
  }

  /** Does nothing when the session has not changed since `source` was last ingested. */
  #ingest(sessionId: string, source: Source): Promise<boolean> {
    const read = (database: Database.Database) => {
      const changedAt = lastChangeOf(database, sessionId)
      if (changedAt === source.ingestedUpTo) return 'unchanged'
      return { changedAt, usage: analyzeOpenCodeSession(database, sessionId) }
    }
    return this.#turns('', async () => {
      try {
        const found = source.baseDir
          ? await readDatabaseCopy(source.baseDir, read)
          : readDatabase(this.#directory, read)
        if (found === 'unchanged') return true
        if (!found?.usage) {
          log('ingest', 'session not found in opencode.db', { sessionId })
          return false
        }
        const projectId = source.projectId ?? this.#projectOf(sessionId) ?? ''
        const lastEnd = await storeUsage(this.#connection, RUNTIME_TABLES.opencode, found.usage, projectId)
        source.ingestedUpTo = found.changedAt
        log('ingest', 'upsert complete', { sessionId, requestCount: found.usage.requests.length })
        if (lastEnd) this.#onIngested(lastEnd)
        return true
      } catch (error) {
        log('ingest', 'ingestion failed', { sessionId, error: `${error}` })
        return false
      }
    })
  }
}

function log(subcategory: string, message: string, data: object): void {
  logger.debug('opencode-ingest', subcategory, message, data)
}
