import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseConnection } from '@main/core/database/connection'
import { migrationFiles } from '@main/core/database/migration-files'
import { listMigrations, runMigrations } from '@main/core/database/migrations'
import { temporaryFolder } from './temporary-folder'

/** New databases by their version. Applying all migrations takes twenty times as long as copying the result. */
const newDatabases = new Map<number | undefined, Buffer>()

/** An open database in memory with the schema of `version`, or the newest one. */
export async function openTestDatabase(version?: number): Promise<DatabaseConnection> {
  const connection = new DatabaseConnection()
  const known = newDatabases.get(version)
  connection.open(known ?? ':memory:')
  if (!known) {
    await migrateTo(connection, version)
    const file = join(temporaryFolder(), 'new.db')
    connection.run('VACUUM INTO ?', file)
    newDatabases.set(version, readFileSync(file))
  }
  return connection
}

export async function migrateTo(connection: DatabaseConnection, newest = Number.POSITIVE_INFINITY): Promise<void> {
  const migrations = listMigrations(migrationFiles).filter(({ version }) => version <= newest)
  await runMigrations(connection, migrations)
}
