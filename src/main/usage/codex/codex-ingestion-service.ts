import { type FSWatcher, watch } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { listRollouts } from '@main/core/environment/codex-paths'
import { createTurns } from '@main/core/turns'
import { listProjects, listTabsOfProject } from '@main/projects'
import { fuzzInterval, type Ingestion, type OnIngested } from '../ingestion'
import { RUNTIME_TABLES } from '../runtime-tables'
import { storeUsage } from '../store-usage'
import { analyzeCodexFile } from './analyze-rollout'

const POLL_INTERVAL_MS = 30_000
/** The time limit, on quitting, for reading threads that belong to no tab. The next quit continues with the rest. */
const HISTORY_TIME_LIMIT_MS = 2000

/** Ingests Codex's rollout files when they change, also those of threads that were started outside Ivra. */
export class CodexCostIngestionService implements Ingestion {
  readonly #connection: DatabaseConnection
  readonly #onIngested: OnIngested
  readonly #root: string
  /** The size of each rollout file when it was last looked at. */
  readonly #sizes = new Map<string, number>()
  readonly #followed = new Set<string>()
  readonly #turns = createTurns()
  #watcher: FSWatcher | undefined
  #timer: NodeJS.Timeout | undefined
  #isStopped = false

  constructor(connection: DatabaseConnection, onIngested: OnIngested, root: string) {
    this.#connection = connection
    this.#onIngested = onIngested
    this.#root = root
  }

  /** Polls now, and from then on every half minute. */
  async start(): Promise<void> {
    for (const path of await listRollouts(this.#root)) await this.#check(path)
    clearTimeout(this.#timer)
    if (!this.#isStopped) this.#timer = setTimeout(() => this.start(), fuzzInterval(POLL_INTERVAL_MS)).unref()
  }

  register(threadId: string): void {
    this.#followed.add(threadId)
    if (!this.#isStopped) this.#watcher ??= this.#watch()
  }

  unregister(threadId: string): void {
    this.#followed.delete(threadId)
    void this.reingest(threadId)
  }

  reingest(threadId: string): Promise<boolean> {
    return this.#inTurn(async () => {
      const path = (await listRollouts(this.#root)).find((each) => basename(each).includes(threadId))
      return path !== undefined && this.#ingest(path, threadId)
    })
  }

  /** Ingests the followed threads, and the files that have changed since their last ingest. */
  async stop(): Promise<void> {
    this.#isStopped = true
    this.#watcher?.close()
    clearTimeout(this.#timer)
    for (const threadId of this.#followed) void this.reingest(threadId)
    await this.#inTurn(async () => {
      const deadline = Date.now() + HISTORY_TIME_LIMIT_MS
      const ingestedAt = this.#sizes.size > 0 ? this.#readIngestTimes() : undefined
      for (const path of this.#sizes.keys()) {
        if (Date.now() > deadline) break
        const changedAt = (await stat(path).catch(() => undefined))?.mtimeMs ?? 0
        if (changedAt > (ingestedAt?.get(path) ?? 0)) await this.#ingest(path)
      }
    })
    this.#sizes.clear()
  }

  /** Only once a tab needs it: on Linux a recursive watch opens every file of the user's history. */
  #watch(): FSWatcher | undefined {
    try {
      const watcher = watch(this.#root, { recursive: true, persistent: false }, (_event, name) => {
        if (name?.endsWith('.jsonl')) void this.#check(join(this.#root, name))
      })
      return watcher.on('error', () => watcher.close())
    } catch {
      return undefined // The polls find the changes.
    }
  }

  /** A file that is seen for the first time is only recorded, unless a tab follows its thread. */
  #check(path: string): Promise<void> {
    return this.#inTurn(async () => {
      const size = this.#isStopped ? undefined : (await stat(path).catch(() => undefined))?.size
      if (size === undefined) return
      const isFollowed = [...this.#followed].some((threadId) => basename(path).includes(threadId))
      const before = this.#sizes.get(path) ?? (isFollowed ? 0 : size)
      this.#sizes.set(path, size)
      if (size !== before) await this.#ingest(path)
    })
  }

  /** A file that cannot be read or stored is tried again at its next change. */
  async #ingest(path: string, threadId?: string): Promise<boolean> {
    try {
      const usage = await analyzeCodexFile(path)
      const tab = this.#findTab(threadId ?? usage.id, path)
      const id = threadId ?? tab?.session_id ?? usage.id
      const projectId = tab?.repository_window_id ?? ''
      const lastEnd = await storeUsage(this.#connection, RUNTIME_TABLES.codex, { ...usage, id }, projectId)
      if (lastEnd) this.#onIngested(lastEnd)
      return true
    } catch {
      return false
    }
  }

  #findTab(threadId: string, path: string) {
    const tabs = listProjects(this.#connection)
      .flatMap(({ id }) => listTabsOfProject(this.#connection, id))
      .filter(({ runtime }) => runtime === 'codex')
    return (
      tabs.find(({ session_id }) => session_id === threadId) ??
      // A failed resume leaves an empty id, which occurs in every name.
      tabs.find(({ session_id }) => session_id && basename(path).includes(session_id))
    )
  }

  #readIngestTimes(): Map<string, number> {
    const rows = this.#connection.queryAll<{ file_path: string; last_ingested_at: string }>(
      'SELECT file_path, last_ingested_at FROM codex_session WHERE last_ingested_at IS NOT NULL',
    )
    return new Map(rows.map((row) => [row.file_path, Date.parse(row.last_ingested_at)]))
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#turns('', work)
  }
}
