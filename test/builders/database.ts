import { DatabaseConnection } from '@main/core/database/connection'
import { migrationFiles } from '@main/core/database/migration-files'
import { listMigrations, runMigrations } from '@main/core/database/migrations'

/** An open database in memory with the schema of `version`, or the newest one. */
export async function openTestDatabase(version?: number): Promise<DatabaseConnection> {
  const connection = new DatabaseConnection()
  connection.open(':memory:')
  await migrateTo(connection, version)
  return connection
}

export async function migrateTo(connection: DatabaseConnection, newest = Number.POSITIVE_INFINITY): Promise<void> {
  const migrations = listMigrations(migrationFiles).filter(({ version }) => version <= newest)
  await runMigrations(connection, migrations)
}
