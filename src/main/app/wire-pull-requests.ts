import { type Agents, registerPrFlowHandlers, type Sandboxes } from '@main/agents'
import type { Attention } from './wire-attention'
import type { Core } from './wire-core'
import type { Integrations } from './wire-integrations'
import type { Projects } from './wire-projects'

/** The flow that takes a tab's uncommitted work to a pull request. */
export function wirePullRequests(
  core: Core,
  { providers }: Integrations,
  { resolveWorkBase }: Projects,
  agents: Agents,
  sandboxes: Sandboxes,
  { notifyFailure }: Attention,
) {
  const { endpoint, registry, connection, broadcastIvraEvent } = core
  const flow = registerPrFlowHandlers(endpoint, {
    registry,
    connection,
    broadcastIvraEvent,
    providers,
    resolveWorkBase,
    agents,
    sandboxes,
    notifyFailure,
  })
  agents.onEnd(flow.clearPrFlowCheckpoint)
}
