import { createAgents, type IsolatedPlaces } from '@main/agents'
import { resolveTargetWindows } from '@main/core/events/tab-events'
import { createAttentionNotifications } from '@main/core/notifications/attention'
import { projectLookups } from '@main/projects'
import { resourcesPath } from './build-values'
import type { Core } from './wire-core'
import type { Usage } from './wire-usage'

/** The agents of tabs: their sessions, and what they ask the user. */
export function wireAgents(
  core: Core,
  usage: Usage,
  isolation: IsolatedPlaces,
  isGuardedBranch: (tabId: string, branch: string) => Promise<boolean>,
) {
  const { shell, endpoint, windowsOfProjects } = core
  const attention = createAttentionNotifications({
    ...core,
    ...projectLookups(core.connection),
    platform: process.platform,
  })
  shell.on('window-focus', attention.reset)

  const agents = createAgents({
    ...core,
    resourcesPath,
    finishOpenCodeUsage: usage.finishOpenCodeUsage,
    recordClaudeAccount: usage.recordClaudeAccount,
    isolation,
    isGuardedBranch,
    notify: attention.notify,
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
