import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  ftruncateSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
} from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { logger } from '../logging/logger'
import { DatabaseConnection, inTransaction } from './connection'
import { type Migration, runMigrations } from './migrations'

/**
 * Replaces a damaged database by a new one that holds every row that can still be read. The damaged file is kept under
 * another name, which is returned.
 */
export async function repairDatabase(path: string, migrations: Migration[]): Promise<string> {
  const kept = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
  const fresh = `${path}.repaired`
  removeDatabase(fresh)
  try {
    for (const end of ['', '-wal']) if (existsSync(path + end)) copyFileSync(path + end, kept + end)
    completeLength(kept)
    closeSync(openSync(fresh, 'a', 0o600))
    await copyReadableRows(kept, fresh, migrations)
  } catch (error) {
    for (const copy of [fresh, kept]) removeDatabase(copy)
    throw error
  }
  rmSync(`${kept}-shm`, { force: true })
  // SQLite would write the damaged file's log into the new one.
  for (const end of ['-wal', '-shm']) rmSync(path + end, { force: true })
  renameSync(fresh, path)
  return kept
}

function removeDatabase(path: string): void {
  for (const end of ['', '-wal', '-shm']) rmSync(path + end, { force: true })
}

/** SQLite reads nothing at all from a file that was cut short. */
function completeLength(path: string): void {
  const header = Buffer.alloc(100)
  const file = openSync(path, 'r+')
  try {
    readSync(file, header, 0, header.length, 0)
    const pageSize = header.readUInt16BE(16)
    const length = header.readUInt32BE(28) * (pageSize === 1 ? 65_536 : pageSize)
    if (fstatSync(file).size < length) ftruncateSync(file, length)
  } finally {
    closeSync(file)
  }
}

async function copyReadableRows(from: string, to: string, migrations: Migration[]): Promise<void> {
  const damaged = new Database(from, { readonly: true })
  const repaired = new DatabaseConnection()
  try {
    const recorded = damaged.prepare('SELECT version FROM schema_migrations').pluck().all()
    const applied = migrations.filter(({ version }) => recorded.includes(version))
    repaired.open(to)
    await runMigrations(repaired, applied)
    // A row may refer to one that is lost.
    repaired.exec('PRAGMA foreign_keys = OFF')
    for (const table of listTables(repaired)) {
      inTransaction(repaired, () => copyRows(damaged, repaired, table))
      await nextTurn()
    }
  } finally {
    damaged.close()
    repaired.close()
  }
}

/** Without the sums of the usage, which triggers fill while the rows that they count are copied. */
function listTables(connection: DatabaseConnection): string[] {
  const sql = "SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND NOT wr"
  const names = connection.queryAll<{ name: string }>(sql).map(({ name }) => name)
  return names.filter((name) => !name.startsWith('sqlite_'))
}

function copyRows(from: Database.Database, to: DatabaseConnection, table: string): void {
  const columnsOf = 'SELECT name FROM pragma_table_info(?)'
  const stored = from.prepare(columnsOf).pluck().all(table)
  const columns = to
    .queryAll<{ name: string }>(columnsOf, table)
    .flatMap(({ name }) => (stored.includes(name) ? `"${name}"` : []))
  if (columns.length === 0) return
  const places = columns.map(() => '?')
  const insert = to.prepare(`INSERT OR REPLACE INTO ${table} (${columns}) VALUES (${places})`)
  for (const row of readableRows(from, table, columns)) {
    try {
      insert.run(...row)
    } catch (error) {
      // Damage can also change values, to ones that the table does not accept.
      if (!/^SQLITE_(CONSTRAINT|MISMATCH)/.test(`${(error as NodeJS.ErrnoException).code}`)) throw error
    }
  }
}

/** Enough to pass over fifty thousand rows. */
const MAX_MISSES = 1000

/** SQLite stops at a damaged page, so the next readable row is searched for with growing steps. */
function* readableRows(database: Database.Database, table: string, columns: string[]): Generator<unknown[]> {
  const sql = `SELECT rowid, ${columns} FROM ${table} WHERE rowid > ? ORDER BY rowid`
  const select = database.prepare<unknown[], unknown[]>(sql).raw()
  let last = 0
  let misses = 0
  while (misses < MAX_MISSES) {
    try {
      for (const [id, ...row] of select.iterate(last)) {
        yield row
        last = Number(id)
        misses = 0
      }
      return
    } catch (error) {
      if (misses === 0) logger.warn('database', 'repair', `Some rows of ${table} cannot be read`, error)
      misses++
      last += Math.ceil(misses / 10)
    }
  }
}
