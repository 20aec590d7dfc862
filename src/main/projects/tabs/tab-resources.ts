import type { DatabaseConnection } from '@main/core/database/connection'
import type { AgentRuntime } from '@shared/agent-sessions'

/**
 * What other subsystems run for tabs. It is looked up when it is needed, so a part may be added later; a missing one has
 * nothing running.
 */
export interface TabResources {
  claudeSessions?: {
    has(tabId: string): boolean
    /** Asks the agent to stop, and kills it after a few seconds. */
    gracefulCloseSession(tabId: string): Promise<void>
    disposeForWindow(tabIds: string[]): Promise<void>
    disposeAll(): Promise<void>
  }
  /** The managers of OpenCode's and Codex's sessions; there may be several. */
  otherSessions?: Iterable<{
    has(tabId: string): boolean
    kill(tabId: string): void
    /** Without telling the windows that the session has ended. */
    silentKill(tabId: string): void
    disposeAll(): unknown
  }>
  /** Terminals of tabs and of sub-tabs. */
  terminals?: {
    has(id: string): boolean
    kill(id: string): void
    getActiveTabIdsForPage(pageId: number): string[]
    disposeAll(): void
  }
  usage?: Partial<Record<AgentRuntime, SessionUsage>>
}

/** Reads what the sessions of one agent program use. */
export interface SessionUsage {
  /** `records` is the folder where the agent writes, when that is not the usual one. */
  register(sessionId: string, directory: string, records?: string): void
  unregister(sessionId: string): void
}

export interface TabNeeds {
  connection: DatabaseConnection
  resources: TabResources
  /** Command tabs whose agent is being started in this run. They have no session yet, but must stay. */
  launchedTabs: Set<string>
}
