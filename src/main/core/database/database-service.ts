import { create } from '@bufbuild/protobuf'
import {
  DatabaseService,
  InitializeResponseSchema,
  RunMigrationsResponseSchema,
} from '@shared/schema/havrindel/v1/database_pb'
import { registerService, type ServiceRegistry } from '../calls/service-registry'
import { DatabaseConnection } from './connection'
import { openDatabaseFile } from './database-file'
import { listMigrations, runMigrations } from './migrations'
import { repairDatabase } from './repair-database'

interface DatabaseOptions {
  dbPath: string
  /** Texts by file path, as in `migrationFiles`. */
  migrations: Record<string, string>
}

interface DatabaseHandle {
  /** Closed until the call `initialize`. */
  connection: DatabaseConnection
  /** The newest applied migration, or 0 while that cannot be told. */
  getSchemaVersion(): number
  /** For a file that `initialize` has refused with a `DamagedDatabaseError`. Returns the name of the damaged file. */
  repairDatabase(): Promise<string>
}

export function registerDatabaseService(registry: ServiceRegistry, options: DatabaseOptions): DatabaseHandle {
  const connection = new DatabaseConnection()
  const migrations = listMigrations(options.migrations)

  registerService(registry, DatabaseService, {
    async initialize() {
      openDatabaseFile(connection, options.dbPath, migrations)
      return create(InitializeResponseSchema, { success: true })
    },
    async runMigrations() {
      const appliedCount = await runMigrations(connection, migrations)
      return create(RunMigrationsResponseSchema, { appliedCount, currentVersion: schemaVersion(connection) })
    },
  })

  return {
    connection,
    getSchemaVersion() {
      try {
        return schemaVersion(connection)
      } catch {
        return 0
      }
    },
    repairDatabase: () => repairDatabase(options.dbPath, migrations),
  }
}

function schemaVersion(connection: DatabaseConnection): number {
  const row = connection.queryOne<{ version: number | null }>('SELECT MAX(version) AS version FROM schema_migrations')
  return row?.version ?? 0
}
