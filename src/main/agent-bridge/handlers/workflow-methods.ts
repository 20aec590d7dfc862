import { randomUUID } from 'node:crypto'
import { callsOf } from '@main/core/calls/service-registry'
import { resolveWorkflowConfig } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import { withoutFileMentions } from '@shared/file-mentions'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { hostDirectoryOf, placeOfTab } from './calling-place'
import type { Caller } from './calling-tab'
import type { InternalMethod, InternalNeeds } from './internal-method'
import { findWorkflowCommand } from './workflow-command'

interface Launch extends Caller {
  command: string
  initial_message?: string
  tab_name?: string
  focus?: boolean
}

/** Methods that check, reload or start a part of the project's workflow. */
export function createWorkflowMethods(needs: InternalNeeds): Record<string, InternalMethod> {
  const { connection, registry, agents, broadcastIvraEvent } = needs
  const ivraDirectory = callsOf(registry, IvraDirectoryService)
  const tabs = callsOf(registry, RepositoryWindowService)

  return {
    async validateWorkflow(params: Caller & { merge_recommended_permissions?: boolean }) {
      try {
        const { valid, errors, syncedFiles, missingDirectories, description } = await ivraDirectory.syncIvraDirectory({
          directoryPath: hostDirectoryOf(connection, params),
          mergeRecommendedPermissions: params.merge_recommended_permissions,
          requestedByAgent: true,
        })
        return { valid, errors, syncedFiles, missingDirectories, description }
      } catch (error) {
        return {
          valid: false,
          errors: [errorMessageOf(error)],
          syncedFiles: [],
          missingDirectories: [],
          description: '',
        }
      }
    },

    async reloadWorkflows(caller: Caller) {
      try {
        const { tabId, projectId, projectDirectory } = placeOfTab(connection, caller)
        const read = await ivraDirectory.readIvraDirectory({ directoryPath: projectDirectory })
        if (read.errors.length > 0) return { ok: false, error: read.errors.join('; ') }
        const { workflow, customWorkflows } = read
        const body = { repositoryWindowId: projectId, workflow, customWorkflows }
        broadcastIvraEvent(tabId, 'ivra.v1.workflowReloaded', body, projectId)
        return { ok: true }
      } catch (error) {
        return { ok: false, error: errorMessageOf(error) }
      }
    },

    getEpicBuildPrompt: async () => ({ content: (await ivraDirectory.getEpicBuildPrompt()).content }),

    async launchCommand({ command: name, initial_message, tab_name, focus = false, ...caller }: Launch) {
      const { tabId: callingTabId, projectId, directory } = placeOfTab(connection, caller)
      const command = findWorkflowCommand(resolveWorkflowConfig(connection, callingTabId), name)
      if (!command) throw new Error(`The project's workflow has no command "${name}"`)

      const { tab } = await tabs.createTab({ repositoryWindowId: projectId, name: tab_name || name, role: 'admin' })
      if (!tab) throw new Error('Failed to create tab')
      const tabId = tab.id
      // Marks the tab as launched. Otherwise a refresh of the tab list would delete it while its agent starts.
      await tabs.updateTabRuntime({ tabId, runtime: 'claude' })
      const worktreePath = tab.worktreePath || directory
      const runId = randomUUID()
      const created = { tabId, name: tab.name, commandKey: command.key, runId, worktreePath, focus }
      broadcastIvraEvent(tabId, 'ivra.v1.tabCreated', created, projectId)

      // An agent could have copied it from an issue.
      const initialMessage = initial_message && withoutFileMentions(initial_message)
      const choice = { role: 'admin', commandPath: command.path, isChosenByAgent: true }
      const request = { tabId, runId, worktreePath, ...choice, initialMessage }
      if (!(await agents.start(request))) {
        throw new Error(`The agent of the tab "${tab.name}" could not be started; its chat says why`)
      }
      return { tab_id: tabId, ok: true }
    },
  }
}
