import type { DatabaseConnection } from '@main/core/database/connection'
import { createWorkBaseResolver, type ProjectSandboxes, type TabProcesses } from '@main/projects'
import { createTabUsage, type Ingestions } from '@main/usage'

/** For tests whose projects use no sandbox. */
export const withoutSandboxes: ProjectSandboxes = {
  acquireForWindow: async () => {},
  releaseForWindow: async () => {},
  reconcileSandbox() {},
  configOf: () => undefined,
  runInSandbox: () => Promise.reject(new Error('There is no sandbox')),
}

/** Stands in for the agents and usage records that the projects' service needs, in tests without agents. */
export function withoutAgents(connection: DatabaseConnection, ingestions: Ingestions = {}) {
  const processes: TabProcesses = {
    has: () => false,
    settleRuns: async () => {},
    end: async () => {},
    endOfProject: async () => {},
    endAll: async () => {},
  }
  return {
    connection,
    processes,
    logBuffer: { append() {} },
    reconcileSandbox: withoutSandboxes.reconcileSandbox,
    broadcastIvraEvent() {},
    usage: createTabUsage(connection, ingestions),
    resolveWorkBase: createWorkBaseResolver({ connection, providers: { findPullRequestHost: async () => 'local' } }),
  }
}
