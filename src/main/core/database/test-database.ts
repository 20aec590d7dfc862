import { DatabaseConnection } from './connection'
import { migrationFiles } from './migration-files'
import { listMigrations, runMigrations } from './migrations'

/** For tests: an open database in memory, brought to `version`, or to the newest one. */
export async function openTestDatabase(version = Number.POSITIVE_INFINITY): Promise<DatabaseConnection> {
  const connection = new DatabaseConnection()
  connection.open(':memory:')
  await migrateTo(connection, version)
  return connection
}

export async function migrateTo(connection: DatabaseConnection, newest: number): Promise<void> {
  await runMigrations(
    connection,
    listMigrations(migrationFiles).filter(({ version }) => version <= newest),
  )
}
