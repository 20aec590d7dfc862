import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { listTabsOfProject, type TabProcesses } from '@main/projects'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { Agents } from './agents'
import { startClaude } from './claude/start-claude'
import { createCodexRuntime } from './codex/start-codex'
import { registerOpenCodeRequests } from './opencode/opencode-requests'
import { OpenCodeServerManager } from './opencode/opencode-server'
import { spawnOpenCodeSession } from './opencode/start-opencode'
import { createPrompts } from './prompts/prompts'
import { registerSessionRequests } from './session-requests'
import { createSessionEvents, type SessionEventsNeeds } from './sessions/session-events'
import { createSessions } from './sessions/sessions'
import { type StartNeeds, startSession } from './start/start-session'

interface AgentsNeeds extends SessionEventsNeeds {
  endpoint: WindowEndpoint
  registry: ServiceRegistry
  connection: DatabaseConnection
  dataDir: string
  resourcesPath: string
  /** Ingests the usage of a session that has ended a last time. */
  finishOpenCodeUsage(sessionId: string): void
}

/** Builds the agent sessions and answers the windows' requests about them. */
export function createAgents(
  needs: AgentsNeeds,
): Agents & { tabProcesses: TabProcesses; openCodeServer: OpenCodeServerManager } {
  const { endpoint, registry, connection } = needs
  const events = createSessionEvents(needs)
  const prompts = createPrompts(events)
  const sessions = createSessions(events, prompts)
  const openCodeServer = new OpenCodeServerManager()
  const runtimes: StartNeeds['runtimes'] = {
    claude: startClaude,
    opencode: (start) => spawnOpenCodeSession(start, openCodeServer, needs.finishOpenCodeUsage),
    codex: createCodexRuntime(needs),
  }

  const endListeners: ((tabId: string) => void)[] = []

  const agents: Agents = {
    has: sessions.has,
    start: (request) => startSession({ ...needs, runtimes, sessions, events, prompts }, request),
    send: sessions.send,
    end(tabId) {
      logger.info('session', 'sdkKill', `Ending the session of tab ${tabId}`)
      for (const listener of endListeners) listener(tabId)
      return sessions.end(tabId, 'kill')
    },
    onEnd: (listener) => void endListeners.push(listener),
    worktreeOf: (tabId) => sessions.find(tabId)?.worktreePath,
    askStructuredChoice: prompts.askStructuredChoice,
    askPermission: prompts.askPermission,
    rejectPendingMcpQuestion: prompts.rejectPendingMcpQuestion,
    async storeTabStatus(tabId, { message, branch = '', cwd = '', hide_from_activity }) {
      const statusJson = JSON.stringify({
        message,
        branch,
        cwd,
        updatedAt: new Date().toISOString(),
        hide_from_activity,
      })
      await callsOf(registry, RepositoryWindowService)
        .updateTabStatus({ tabId, statusJson })
        .catch(() => {})
    },
  }
  registerSessionRequests(endpoint, { ...needs, agents, sessions, prompts, events })
  registerOpenCodeRequests(endpoint, openCodeServer)

  const tabProcesses: TabProcesses = {
    has: sessions.has,
    end: (id) => sessions.end(id, 'close'),
    async endOfProject(projectId) {
      await Promise.all(listTabsOfProject(connection, projectId).map(({ id }) => tabProcesses.end(id)))
    },
    endAll: sessions.endAll,
  }
  return { ...agents, tabProcesses, openCodeServer }
}
