import { join } from 'node:path'
import { syncIvraDirectory } from '@main/projects/workflow'
import Database from 'better-sqlite3'
import { expect } from 'vitest'
import { buildMcpServer, connectToMcpServer } from './agents'
import { createPlace, installAgentAndIdentity, startProgram } from './program'
import { createRepository } from './repository'
import { acceptAgreement } from './start-page'

/** A place whose user has worked on these projects before; their windows open with the next start. */
export async function createPlaceWithProjects(ids: string[]) {
  const place = createPlace()
  installAgentAndIdentity(place)
  const first = await startProgram(place)
  const start = await first.window('/startup')
  await acceptAgreement(start)
  await start.getByRole('button', { name: 'New project' }).waitFor()
  first.program.kill('SIGINT')
  await first.exited
  const databasePath = join(place.dataDir, 'havrindel.db')
  await addOpenProjects(databasePath, ids)

  const mcpServer = await buildMcpServer()
  return {
    ...place,
    /** Calls Ivra's tools as the project's agent does, once the project's window has loaded the workflow. */
    async connectAgent(project: string) {
      const database = new Database(databasePath, { readonly: true })
      const hasStatus = database.prepare('SELECT 1 FROM local_issue_statuses WHERE repository_window_id = ?')
      await expect.poll(() => hasStatus.get(project), { timeout: 30_000 }).toBeDefined()
      database.close()
      const env = { HAVRINDEL_SOCKET: join(place.dataDir, 'mcp-bridge.sock'), TAB_ID: `${project}-agent` }
      const agent = await connectToMcpServer(mcpServer, env)
      return async (name: string, args: Record<string, unknown>) => {
        const { isError, content } = await agent.callTool({ name, arguments: args })
        if (isError) throw new Error(`${name}: ${JSON.stringify(content)}`)
      }
    },
  }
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
