import { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'
import { registerClaudeCostService } from '@main/usage'
import { ClaudeCostService } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { plainCallsOf } from './calls'
import { openTestDatabase } from './database'

type Columns = Record<string, SqlValue>

/** A database with the project "p1", the cost service over it, and short ways to store sessions. */
export async function createUsageDatabase() {
  const connection = await openTestDatabase()
  const registry = new ServiceRegistry()
  registerClaudeCostService(registry, connection)
  const add = (table: string, row: Columns) => insert(connection, table, row)
  add('repositories', { id: 'p1', name: 'Shop', directory_path: '/shop' })
  const idOf = (runtime: string, id: string): Columns => (runtime === 'codex' ? { thread_id: id } : { session_id: id })

  return {
    connection,
    calls: plainCallsOf(registry, ClaudeCostService),
    add,
    /** The session lasts ten minutes from `start`. */
    addSession(runtime: string, id: string, start: string, requests: Columns[], columns: Columns = {}) {
      add(`${runtime}_session`, {
        ...idOf(runtime, id),
        ...(runtime === 'claude' && { parent_session_id: id }),
        cwd: '/shop',
        repository_window_id: 'p1',
        first_request_start_at: start,
        last_request_end_at: new Date(Date.parse(start) + 600_000).toISOString(),
        ...columns,
      })
      for (const [index, request] of requests.entries()) {
        add(`${runtime}_request`, {
          ...idOf(runtime, id),
          index,
          message_id: `m${index}`,
          timestamp: start,
          ...request,
        })
      }
    },
    /** The issue's URI is "ivra/<key>". */
    link(runtime: string, id: string, key: string, columns: Columns = {}) {
      const issue = { id: key, issue_key: key, title: `Issue ${key}`, uri: `ivra/${key}`, parent_issue_id: key }
      if (!connection.queryOne('SELECT 1 FROM ivra_issue WHERE id = ?', key)) add('ivra_issue', issue)
      add(`ivra_issue_${runtime}_session`, {
        ...idOf(runtime, id),
        ivra_issue_id: key,
        repository_window_id: 'p1',
        ...columns,
      })
    },
  }
}

function insert(connection: DatabaseConnection, table: string, row: Columns): void {
  const columns = Object.keys(row).map((column) => `"${column}"`)
  connection.run(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`, ...Object.values(row))
}
