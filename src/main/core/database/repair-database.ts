import { closeSync, copyFileSync, openSync, renameSync, rmSync, statSync } from 'node:fs'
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
  const fresh = `${path}.repaired`
  removeDatabase(fresh)
  closeSync(openSync(fresh, 'a', 0o600))
  const damaged = new Database(path, { readonly: true })
  const repaired = new DatabaseConnection()
  try {
    const recorded = damaged.prepare('SELECT version FROM schema_migrations').pluck().all()
    repaired.open(fresh)
    await runMigrations(
      repaired,
      migrations.filter(({ version }) => recorded.includes(version)),
    )
    // A row may refer to one that is lost.
    repaired.exec('PRAGMA foreign_keys = OFF')
    for (const table of listTables(repaired)) {
      inTransaction(repaired, () => copyRows(damaged, repaired, table))
      await nextTurn()
    }
    repaired.close()

    const kept = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
    for (const end of ['', '-wal']) {
      if (statSync(path + end, { throwIfNoEntry: false })?.size) copyFileSync(path + end, kept + end)
    }
    damaged.close()
    // SQLite would write the damaged file's log into the new one.
    for (const end of ['-wal', '-shm']) rmSync(path + end, { force: true })
    renameSync(fresh, path)
    return kept
  } finally {
    damaged.close()
    repaired.close()
    removeDatabase(fresh)
  }
}

function removeDatabase(path: string): void {
  for (const end of ['', '-wal', '-shm']) rmSync(path + end, { force: true })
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

/** Reads from both ends of the table, because reading stops at a damaged page. */
function* readableRows(database: Database.Database, table: string, columns: string[]): Generator<unknown[]> {
  let last: unknown = Number.MIN_SAFE_INTEGER
  for (const order of ['ASC', 'DESC']) {
    try {
      const sql = `SELECT rowid, ${columns} FROM ${table} WHERE rowid > ? ORDER BY rowid ${order}`
      for (const [id, ...row] of database.prepare<unknown[], unknown[]>(sql).raw().iterate(last)) {
        yield row
        if (order === 'ASC') last = id
      }
      return
    } catch (error) {
      logger.warn('database', 'repair', `Some rows of ${table} cannot be read`, error)
    }
  }
}
