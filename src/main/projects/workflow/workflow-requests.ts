import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { pathExists } from '@main/core/files/path-exists'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import { forgetKnownWorkflow } from '../records/known-workflow'
import { projectDirectoryOf, resolveWorkflowConfig } from '../records/load-workflow'
import { resolveCommand, splitAtTemplates } from './command-file'
import { createSavedTemplates } from './saved-templates'
import { takeUnfinishedSetup } from './setup-commit'
import { saveTemplateChanges, type TemplateNeeds } from './template-changes'

interface WorkflowRequestNeeds extends TemplateNeeds {
  resourcesPath: string
  connection: DatabaseConnection
}

/** Answers what pages ask about a project's workflow and its command prompts. */
export function registerWorkflowRequests(endpoint: WindowEndpoint, needs: WorkflowRequestNeeds): void {
  const { resourcesPath, connection } = needs
  const saved = createSavedTemplates(needs.resolveWorkBase)
  endpoint.handle('workflows.getRoleStatuses', async (_window, tabId, role) => {
    if (!tabId || !role) return []
    await pathExists(projectDirectoryOf(connection, tabId) ?? '')
    return resolveRoleStatusDisplayNames(resolveWorkflowConfig(connection, tabId), role)
  })
  endpoint.handle('ivraDirectory.getAssembledCommandSegments', async (_window, commandName, directoryPath) => {
    await pathExists(directoryPath)
    const ivra = join(directoryPath, '.ivra')
    const command = resolveCommand(ivra, resourcesPath, commandName)
    if (!command) return { commandName, segments: [] }
    const prompt = readFileSync(command, 'utf8')
    const newer = await saved.findNewer(directoryPath)
    return { commandName, segments: splitAtTemplates(prompt, ivra, resourcesPath, newer) }
  })
  endpoint.handle('ivraDirectory.takeUnfinishedSetup', (_window, directory) => takeUnfinishedSetup(directory))
  endpoint.handle('ivraDirectory.forgetWorkflow', (_window, directory) => forgetKnownWorkflow(directory))
  endpoint.handle(
    'ivraDirectory.saveTemplateChanges',
    async (_window, directoryPath, templates, repositoryWindowId) => {
      const result = await saveTemplateChanges({ directoryPath, repositoryWindowId }, templates, needs)
      if (result.prUrl) await saved.noteProposed(directoryPath, templates, result.prUrl)
      return result
    },
  )
}
