import { createAgents, type IsolatedPlaces } from '@main/agents'
import { resolveTargetWindows } from '@main/core/events/tab-events'
import { resourcesPath } from './build-values'
import type { Attention } from './wire-attention'
import type { Core } from './wire-core'
import type { Usage } from './wire-usage'

/** The agents of tabs: their sessions, and what they ask the user. */
export function wireAgents(
  core: Core,
  usage: Usage,
  isolation: IsolatedPlaces,
  { notify }: Attention,
  branches: Pick<Parameters<typeof createAgents>[0], 'resolveWorkBase' | 'isGuardedBranch'>,
) {
  const { endpoint, windowsOfProjects } = core
  const agents = createAgents({
    ...core,
    resourcesPath,
    finishOpenCodeUsage: usage.finishOpenCodeUsage,
    recordClaudeAccount: usage.recordClaudeAccount,
    hasUsedClaude: usage.hasUsedClaude,
    ingestClaudeTranscript: usage.ingestClaudeTranscript,
    isolation,
    ...branches,
    notify,
    push(kind, payload) {
      for (const window of resolveTargetWindows(windowsOfProjects, payload.tabId)) {
        endpoint.push(window, kind, payload as never)
      }
    },
  })
  core.teardown.set('agents-and-terminals', agents.tabProcesses.endAll)
  core.teardown.set('opencode-server', agents.endOpenCodeServers)
  return agents
}
