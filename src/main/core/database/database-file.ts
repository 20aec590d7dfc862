import { closeSync, existsSync, openSync, statSync } from 'node:fs'
import Database from 'better-sqlite3'
import type { DatabaseConnection } from './connection'
import type { Migration } from './migrations'

/** Parts of the database can still be read, so `repairDatabase` can save them. */
export class DamagedDatabaseError extends Error {}

/** Fails for a file that this build cannot use, and leaves it and its folder as they are. */
export function openDatabaseFile(connection: DatabaseConnection, path: string, migrations: Migration[]): void {
  try {
    if (existsSync(path)) checkFile(path, migrations)
    // It will hold a token, and SQLite would let everyone on the machine read it.
    else closeSync(openSync(path, 'a', 0o600))
    connection.open(path)
  } catch (cause) {
    const { code = '', message } = cause as NodeJS.ErrnoException
    if (/^SQLITE_(NOTADB|CORRUPT)/.test(code)) {
      const advice = 'Restore it from a backup, or move it away to start with an empty one.'
      const Failure = code.startsWith('SQLITE_CORRUPT') ? DamagedDatabaseError : Error
      throw new Failure(`The database ${path} is damaged (${message}). ${advice}`, { cause })
    }
    if (/^(SQLITE_(CANTOPEN|READONLY)|EACCES|EPERM|EROFS)/.test(code)) {
      const advice = 'Check the permissions of the file and its folder.'
      throw new Error(`The database ${path} cannot be written (${message}). ${advice}`, { cause })
    }
    if (/^(SQLITE_FULL|ENOSPC)/.test(code)) {
      throw new Error(`The disk with the database ${path} is full. Free space there, then start Ivra again.`, { cause })
    }
    if (code.startsWith('SQLITE_BUSY')) {
      const advice = 'Close that program, then start Ivra again.'
      throw new Error(`Another program is writing to the database ${path}. ${advice}`, { cause })
    }
    throw cause
  }
}

function checkFile(path: string, migrations: Migration[]): void {
  // SQLite would open a write-protected file for reading and fail at the first write.
  closeSync(openSync(path, 'r+'))

  // With a log left by a killed run, the file is opened for reading: closing a writable handle would write the log into
  // the database. Otherwise it is opened for writing: a read-only handle leaves SQLite's extra files beside the database.
  const log = statSync(`${path}-wal`, { throwIfNoEntry: false })
  const database = new Database(path, { readonly: log !== undefined && log.size > 0 })
  try {
    const recorded = recordedVersions(database)
    refuseNewer(recorded, migrations)
    // Too slow for every start, but rewriting damaged tables could lose what is still there.
    if (recorded.length > 0 && migrations.some(({ version }) => !recorded.includes(version))) refuseDamaged(database)
    checkMainTables(database)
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

/**
 * Fails when they are damaged. Ivra would still start, and ask for the agreement again, show no project or wait for its
 * agents for ever. The usage is left out: it can be large, and nothing else needs it.
 */
function checkMainTables(database: Database.Database): void {
  const names = database.prepare(`SELECT name FROM sqlite_master WHERE type = 'table'
    AND (name IN ('settings', 'app_state', 'repositories') OR name LIKE 'repository_window_%' OR name LIKE 'local_%')`)
  for (const name of names.pluck().all()) refuseDamaged(database, `${name}`)
}

/** Checks a table with its indexes, or the whole database up to the first fault. */
function refuseDamaged(database: Database.Database, table = '1'): void {
  const result = String(database.pragma(`quick_check(${table})`, { simple: true }))
  // The first fault follows a line that names the database.
  if (result !== 'ok') throw new Database.SqliteError(result.split('\n').at(-1) ?? result, 'SQLITE_CORRUPT')
}
