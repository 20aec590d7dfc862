import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { LogSink } from '@main/core/logging/logger'
import { registerRepositoryCalls } from './repositories/repository-calls'
import type { ReconcileSandbox } from './repositories/update-repository'
import { endAllTabs, endTabsOfProject } from './tabs/end-tabs'
import { registerSessionCalls } from './tabs/session-calls'
import { registerSubtabCalls } from './tabs/subtab-calls'
import { registerTabCalls } from './tabs/tab-calls'
import type { TabNeeds } from './tabs/tab-processes'

interface RepositoryWindowNeeds extends Omit<TabNeeds, 'launchedTabs'> {
  /** Receives the agents' status messages, for the console. */
  logBuffer: LogSink
  reconcileSandbox: ReconcileSandbox
}

/** Answers the calls about projects, their tabs and terminals. Returns functions that end all agents and terminals. */
export function registerRepositoryWindowService(registry: ServiceRegistry, needs: RepositoryWindowNeeds) {
  const tabNeeds = { ...needs, launchedTabs: new Set<string>() }
  registerRepositoryCalls(registry, needs)
  registerTabCalls(registry, tabNeeds)
  registerSessionCalls(registry, tabNeeds)
  registerSubtabCalls(registry, tabNeeds)

  return {
    /** For an application that is about to quit. */
    endAll: () => endAllTabs(tabNeeds),
    /** For a project whose window is about to close. */
    endOfProject: (projectId: string) => endTabsOfProject(tabNeeds, projectId),
  }
}
