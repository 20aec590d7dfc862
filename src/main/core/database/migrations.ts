import { basename } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessageOf } from '@shared/error-message'
import { type DatabaseConnection, inTransaction } from './connection'

export interface Migration {
  version: number
  filename: string
  sql: string
}

/** These replace a table that others refer to. With the keys on, dropping the old one would delete the rows there. */
const REBUILDS = new Set([68, 104])

/** The migrations among `files`, which maps paths to texts, in the order they apply. */
export function listMigrations(files: Record<string, string>): Migration[] {
  return Object.entries(files)
    .map(([path, sql]) => ({ filename: basename(path), sql }))
    .filter(({ filename }) => /^\d{6}_/.test(filename))
    .map((file) => ({ ...file, version: Number(file.filename.slice(0, 6)) }))
    .sort((a, b) => a.version - b.version)
}

/** Applies what the database has not recorded yet, and lets the windows be served in between. */
export async function runMigrations(connection: DatabaseConnection, migrations: Migration[]): Promise<number> {
  connection.exec(`
    CREATE TABLE IF NOT EXISTS schema_migrations (
      version INTEGER PRIMARY KEY,
      filename TEXT NOT NULL,
      applied_at TEXT NOT NULL DEFAULT (datetime('now'))
    )`)
  const rows = connection.queryAll<{ version: number }>('SELECT version FROM schema_migrations')
  const recorded = new Set(rows.map(({ version }) => version))
  const pending = migrations.filter(({ version }) => !recorded.has(version))

  for (const migration of pending) {
    try {
      if (REBUILDS.has(migration.version)) applyWithoutKeys(connection, migration)
      else inTransaction(connection, () => apply(connection, migration))
    } catch (cause) {
      const reason = errorMessageOf(cause)
      throw new Error(`Migration ${migration.filename} failed: ${reason}`, { cause })
    }
    await nextTurn()
  }
  return pending.length
}

function apply(connection: DatabaseConnection, { version, filename, sql }: Migration): void {
  connection.exec(sql)
  connection.run('INSERT INTO schema_migrations (version, filename) VALUES (?, ?)', version, filename)
}

function applyWithoutKeys(connection: DatabaseConnection, migration: Migration): void {
  // Inside a transaction SQLite ignores this.
  connection.exec('PRAGMA foreign_keys = OFF')
  try {
    inTransaction(connection, () => {
      const before = danglingRows(connection)
      apply(connection, migration)
      if (danglingRows(connection) > before) throw new Error('Rows would refer to something that is gone.')
    })
  } finally {
    connection.exec('PRAGMA foreign_keys = ON')
  }
}

function danglingRows(connection: DatabaseConnection): number {
  return connection.queryAll('PRAGMA foreign_key_check').length
}
