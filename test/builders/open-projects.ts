import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { ServiceRegistry } from '@main/core/calls/service-registry'
import { DatabaseConnection } from '@main/core/database/connection'
import { openDatabaseFile } from '@main/core/database/database-file'
import { registerLegalService } from '@main/core/legal/legal-service'
import { readSettings } from '@main/core/settings/settings-service'
import { syncIvraDirectory } from '@main/projects/workflow'
import { LegalService } from '@shared/schema/havrindel/v1/legal_pb'
import Database from 'better-sqlite3'
import { expect } from 'vitest'
import { connectToMcpServer } from './agents'
import { plainCallsOf } from './calls'
import { migrateTo } from './database'
import { createPlace, installAgentAndIdentity } from './program'
import { createRepository } from './repository'

/** Built with the program. */
const MCP_SERVER = join(import.meta.dirname, '../../resources/mcp-server.mjs')

/** A place whose user has worked on these projects before; their windows open with the next start. */
export async function createPlaceWithProjects(ids: string[]) {
  const place = createPlace()
  installAgentAndIdentity(place)
  mkdirSync(place.dataDir)
  const databasePath = join(place.dataDir, 'havrindel.db')
  await createUsedDatabase(databasePath)
  await addOpenProjects(databasePath, ids)
  return {
    ...place,
    /** Calls Ivra's tools as the project's agent does, once the project's window has loaded the workflow. */
    async connectAgent(project: string) {
      const database = new Database(databasePath, { readonly: true })
      const hasStatus = database.prepare('SELECT 1 FROM local_issue_statuses WHERE repository_window_id = ?')
      await expect.poll(() => hasStatus.get(project), { timeout: 30_000 }).toBeDefined()
      database.close()
      const env = { HAVRINDEL_SOCKET: join(place.dataDir, 'mcp-bridge.sock'), TAB_ID: `${project}-agent` }
      const agent = await connectToMcpServer(MCP_SERVER, env)
      return async (name: string, args: Record<string, unknown>) => {
        const { isError, content } = await agent.callTool({ name, arguments: args })
        if (isError) throw new Error(`${name}: ${JSON.stringify(content)}`)
      }
    },
  }
}

/** The database of a user who has accepted the agreement, as the program's first start leaves it. */
async function createUsedDatabase(path: string): Promise<void> {
  const connection = new DatabaseConnection()
  openDatabaseFile(connection, path, [])
  await migrateTo(connection)
  readSettings(connection) // Stores the default ones.
  const registry = new ServiceRegistry()
  registerLegalService(registry, { connection })
  const legal = plainCallsOf(registry, LegalService)
  await legal.acceptLegalAgreement({ hash: (await legal.checkLegalAgreement({})).currentHash })
  connection.close()
}

/** Each is set up and has one agent. */
async function addOpenProjects(databasePath: string, ids: string[]): Promise<void> {
  const database = new Database(databasePath)
  for (const id of ids) {
    const { path } = await createRepository()
    await syncIvraDirectory({ directoryPath: path, resourcesPath: join(import.meta.dirname, '../../resources') })
    database
      .prepare("INSERT INTO repositories (id, name, directory_path, is_open, vcs_username) VALUES (?, ?, ?, 1, 'ada')")
      .run(id, id, path)
    database
      .prepare(
        `INSERT INTO repository_window_tab (id, repository_window_id, name, repository_window_tab_role_id)
         SELECT ?, ?, 'Agent', id FROM repository_window_tab_role WHERE name = 'worker'`,
      )
      .run(`${id}-agent`, id)
  }
  database.close()
}
