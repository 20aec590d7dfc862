import type { DatabaseConnection } from '@main/core/database/connection'
import type { TabProcesses } from '@main/projects'
import { createTabUsage, type Ingestions } from '@main/usage'

/** What the projects' service needs from higher subsystems, for tests in which no agent runs. */
export function withoutAgents(connection: DatabaseConnection, ingestions: Ingestions = {}) {
  const processes: TabProcesses = {
    has: () => false,
    end: async () => {},
    endOfProject: async () => {},
    endAll: async () => {},
  }
  return { connection, processes, usage: createTabUsage(connection, ingestions) }
}
