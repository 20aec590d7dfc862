import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import type { Migration } from './migrations'

/** Fails for a file that this build cannot use, and leaves the file and its folder as they are. */
export function checkDatabaseFile(path: string, migrations: Migration[]): void {
  const exists = existsSync(path)
  try {
    accessSync(dirname(path), constants.W_OK)
    if (exists) accessSync(path, constants.R_OK | constants.W_OK)
  } catch (cause) {
    throw new Error(`The database ${path} cannot be written: ${(cause as Error).message}`, { cause })
  }
  if (!exists) return

  // Closing a writable handle would move what a killed run left in the log into the file; without such a log,
  // only a writable handle takes the files away again that SQLite needs for reading.
  const log = statSync(`${path}-wal`, { throwIfNoEntry: false })
  const database = new Database(path, { readonly: log !== undefined && log.size > 0 })
  try {
    const recorded = recordedVersions(database)
    refuseNewer(recorded, migrations)
    // Too slow for every start, but a rewrite of damaged tables could lose what is still there.
    if (recorded.length > 0 && migrations.some(({ version }) => !recorded.includes(version))) refuseDamage(database)
  } catch (cause) {
    const code = cause instanceof Database.SqliteError ? cause.code : ''
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(code)) throw cause
    const advice = 'Restore it from a backup, or move it away to start with an empty one.'
    throw new Error(`The database ${path} is damaged (${(cause as Error).message}). ${advice}`, { cause })
  } finally {
    database.close()
  }
}

function recordedVersions(database: Database.Database): number[] {
  const table = database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'schema_migrations'")
  if (!table.get()) return []
  return database.prepare('SELECT version FROM schema_migrations').pluck().all() as number[]
}

function refuseNewer(recorded: number[], migrations: Migration[]): void {
  const known = Math.max(0, ...migrations.map(({ version }) => version))
  const newest = Math.max(0, ...recorded)
  if (newest <= known) return
  throw new Error(
    `This database was written by a newer version of Ivra (schema ${newest}, while this version knows ${known}). ` +
      'Update Ivra to open it.',
  )
}

function refuseDamage(database: Database.Database): void {
  const result = database.pragma('quick_check(1)', { simple: true })
  if (result !== 'ok') throw new Database.SqliteError(String(result), 'SQLITE_CORRUPT')
}
