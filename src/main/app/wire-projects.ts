import { findOnPath, readCodexLogin, resolveBinary } from '@main/agents'
import { repairLoginPath } from '@main/core/environment/login-path'
import { featureFlags } from '@main/core/feature-flags'
import { outsideFetch } from '@main/core/network/outside-fetch'
import { applySettings } from '@main/core/settings/apply-settings'
import { seedLocalStatuses } from '@main/integrations'
import {
  createLoginLookup,
  createTemplateHostOpener,
  createWorkBaseResolver,
  type ProjectSandboxes,
  registerCapabilityReset,
  registerCapabilityService,
  registerDrafts,
  registerGitHandlers,
  registerIvraDirectoryService,
  registerPendingMerges,
  registerProvisioningService,
  registerReadinessService,
  registerRecommendedRules,
  registerRepositoryWindowService,
  registerRunConfigService,
  registerTemplateService,
  registerWorkflowRequests,
  type TabProcesses,
  type TabUsage,
} from '@main/projects'
import { isPackaged, resourcesPath } from './build-values'
import type { Core } from './wire-core'
import type { Integrations } from './wire-integrations'

export type Projects = ReturnType<typeof wireProjects>

/** Projects with their tabs, worktrees and workflows. */
export function wireProjects(
  core: Core,
  { providers }: Integrations,
  processes: TabProcesses,
  usage: TabUsage,
  sandboxes: ProjectSandboxes,
) {
  const { registry, connection, endpoint, logBuffer, webContentsToWindowId, broadcastIvraEvent } = core
  const resolveWorkBase = createWorkBaseResolver({ connection, providers })
  const loginFor = createLoginLookup({ connection, providers })
  const tabs = registerRepositoryWindowService(registry, {
    connection,
    logBuffer,
    processes,
    usage,
    resolveWorkBase,
    broadcastIvraEvent,
    reconcileSandbox: sandboxes.reconcileSandbox,
  })

  registerIvraDirectoryService(registry, {
    resourcesPath,
    connection,
    providers,
    resolveWorkBase,
    seedLocalTracker: (projectId, statuses) => seedLocalStatuses(connection, projectId, statuses),
  })
  const openTemplateHost = createTemplateHostOpener(providers)
  registerWorkflowRequests(endpoint, { resourcesPath, connection, resolveWorkBase, openTemplateHost })
  registerPendingMerges(endpoint, connection)
  registerDrafts(endpoint, connection)
  registerRecommendedRules(endpoint)
  registerRunConfigService(registry, connection)
  registerTemplateService(registry, { resourcesPath, fetch: outsideFetch })
  registerProvisioningService(registry, { resourcesPath })

  // Asking Codex takes a while, and nothing uses the answer while it is switched off.
  const programs = {
    findOnPath: (name: string) => findOnPath(name, process),
    resolveBinary: (name: string) => resolveBinary(name, process),
    readCodexLogin: featureFlags.codex ? readCodexLogin : async () => 'none' as const,
  }
  registerReadinessService(registry, { programs })
  registerCapabilityService(registry, { connection, programs, refreshPath: () => repairLoginPath(process, 5000) })
  registerCapabilityReset(endpoint, isPackaged)

  const gitHandle = registerGitHandlers({
    endpoint,
    connection,
    resolveWorkBase,
    loginFor,
    sandboxes,
    webContentsToWindowId,
  })
  core.onSettingsUpdated((settings) =>
    applySettings(settings, { updateGitFetchInterval: (seconds) => gitHandle.updateAllFetchIntervals(seconds) }),
  )
  core.teardown.set('git-watchers', () => gitHandle.disposeAll())

  return { tabs, gitHandle, resolveWorkBase, loginFor }
}
