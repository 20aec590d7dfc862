import type { DatabaseConnection } from '@main/core/database/connection'
import type { BroadcastIvraEvent } from '@main/core/events/tab-events'
import type { ResolveWorkBase } from '../remotes/work-base'
import type { TabUsage } from './tab-usage'

/**
 * The agents and terminals that run on tabs and sub-tabs. Ending asks an agent to stop and kills it after a few seconds;
 * it never fails, and windows get no completion event.
 */
export interface TabProcesses {
  /** `id` is a tab's or a sub-tab's. */
  has(id: string): boolean
  /** Corrects what the project's tabs say about the tasks of agents that have ended. */
  settleRuns(projectId: string): Promise<void>
  end(id: string): Promise<void>
  endOfProject(projectId: string): Promise<void>
  endAll(): Promise<void>
}

export interface TabNeeds {
  connection: DatabaseConnection
  processes: TabProcesses
  usage: TabUsage
  resolveWorkBase: ResolveWorkBase
  broadcastIvraEvent: BroadcastIvraEvent
  /** Command tabs whose agent is being started in this run. They have no session yet, but must stay. */
  launchedTabs: Set<string>
}
