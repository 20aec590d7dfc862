import type { IsolatedPlaces } from '@main/agents'
import { featureFlags } from '@main/core/feature-flags'
import type { OAuthCallbacks } from '@main/core/oauth/setup-oauth-callbacks'
import type { ResolveWorkBase } from '@main/projects'
import { wireAgentBridge } from './wire-agent-bridge'
import { wireAgents } from './wire-agents'
import { wireAttention } from './wire-attention'
import { type CoreNeeds, wireCore } from './wire-core'
import { type Integrations, wireIntegrations } from './wire-integrations'
import { wireIsolation } from './wire-isolation'
import { wireProjects } from './wire-projects'
import { wirePullRequests } from './wire-pull-requests'
import { wireSlack } from './wire-slack'
import { wireUsage } from './wire-usage'

export type Services = ReturnType<typeof bootstrapServices>

/** Builds the subsystems from the bottom up. Work that needs the database waits for their `start`. */
export function bootstrapServices(needs: CoreNeeds & { oauthCallbacks: OAuthCallbacks }) {
  const core = wireCore(needs)
  const usage = wireUsage(core)
  const slack = featureFlags.slack ? wireSlack(core) : undefined
  const resolveWorkBase: ResolveWorkBase = (directory) => projects.resolveWorkBase(directory)
  const integrations: Integrations = wireIntegrations(core, usage, needs.oauthCallbacks, slack, resolveWorkBase)
  // Projects and the bridge are built on top of it, and are called only once an agent starts.
  const isolation: IsolatedPlaces = wireIsolation(core, {
    resolveWorkBase,
    refreshWorktree: (repoPath, worktree) => projects.gitHandle.refreshWorktree(repoPath, worktree),
    startHttp: (configuration) => agentBridge.startHttp(configuration),
  })
  const attention = wireAttention(core)
  const agents: ReturnType<typeof wireAgents> = wireAgents(core, usage, isolation, attention, {
    resolveWorkBase,
    isGuardedBranch: (tabId, branch) => agentBridge.isGuardedBranch(tabId, branch),
  })
  const projects = wireProjects(
    core,
    integrations,
    agents.tabProcesses,
    usage.tabUsage,
    isolation.sandboxes.forProjects,
  )
  wirePullRequests(core, integrations, projects, agents, isolation.sandboxes, attention)
  const agentBridge = wireAgentBridge(core, integrations, projects, agents, isolation.sandboxes, slack)
  return { core, usage, integrations, isolation, agents, projects, agentBridge }
}
