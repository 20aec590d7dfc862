import { wireAgentBridge } from './wire-agent-bridge'
import { wireAgents } from './wire-agents'
import { type CoreNeeds, wireCore } from './wire-core'
import { wireIntegrations } from './wire-integrations'
import { wireProjects } from './wire-projects'
import { wirePullRequests } from './wire-pull-requests'
import { wireUsage } from './wire-usage'

export type Services = ReturnType<typeof bootstrapServices>

/** Builds the subsystems from the bottom up. Work that needs the database waits for their `start`. */
export function bootstrapServices(needs: CoreNeeds) {
  const core = wireCore(needs)
  const usage = wireUsage(core)
  const integrations = wireIntegrations(core, usage)
  const agents = wireAgents(core, usage)
  const projects = wireProjects(core, integrations, agents.tabProcesses, usage.tabUsage)
  wirePullRequests(core, integrations, projects, agents)
  const agentBridge = wireAgentBridge(core, integrations, projects, agents)
  return { core, usage, integrations, agents, projects, agentBridge }
}
