/*
 * Answers the calls about a project's workflow folder: syncing and reading it, telling which
 * folders exist, assembling prompts and committing the setup. Sync and read both pass the workflow
 * they obtain to the local tracker, and they yield to the event loop first so that the main
 * process is not blocked in one long stretch. Expected failures of a commit or a missing epic
 * prompt come back inside the response, not as a rejected call. The handlers keep no state of
 * their own; they work on the file system and the shared database connection.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { pathExists } from '@main/core/files/path-exists'
import type { Providers } from '@main/integrations'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import {
  CommitSetupChangesResponseSchema,
  DetectDirectoryModeResponseSchema,
  DirectoryMode,
  GetEpicBuildPromptResponseSchema,
  GetIvraCommandPromptResponseSchema,
  IvraDirectoryService,
  ReadIvraDirectoryResponseSchema,
  SyncIvraDirectoryResponseSchema,
} from '@shared/schema/havrindel/v2/ivra_directory_pb'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { findProjectByDirectory } from '../records/repository-record'
import { WORKFLOW_PATH } from '../records/workflow-file'
import { createLoginLookup } from '../remotes/remote-login'
import { stockCommand } from './command-file'
import { assembleCommandPrompt } from './command-prompt'
import type { IdentityNeeds } from './identity'
import { allowLocally } from './local-permissions'
import { readIvraDirectory } from './read-directory'
import { commitSetupChanges, noteNewSetup, SetupCommitError } from './setup-commit'
import { syncIvraDirectory } from './sync-directory'

/**
 * The tracker knows just two states, so each workflow status has to be reduced to open or closed.
 */
interface SeededStatus {
  id: string
  name: string
  state: 'OPEN' | 'CLOSED'
}

/**
 * Widens the providers of IdentityNeeds by loginFor, since committing the setup needs a login
 * lookup in addition to what the prompts use.
 */
interface IvraDirectoryNeeds extends IdentityNeeds {
  providers: Pick<Providers, 'findPullRequestHost' | 'readIssueNaming' | 'loginFor'>
  resourcesPath: string
  /** Gives a project's local tracker the statuses, in the order of the board, that it lacks. */
  seedLocalTracker(repositoryWindowId: string, statuses: SeededStatus[]): void
}

export function registerIvraDirectoryService(registry: ServiceRegistry, needs: IvraDirectoryNeeds): void {
  const { resourcesPath } = needs
  registerService(registry, IvraDirectoryService, {
    async syncIvraDirectory({ directoryPath, mergeRecommendedPermissions, requestedByAgent }) {
      await pathExists(directoryPath)
      // This has to be asked before the sync, because the answer rests on the workflow file being
      // absent. A failed note is ignored and does not hold up the sync.
      if (isNewProject(needs, directoryPath)) await noteNewSetup(directoryPath).catch(() => {})
      const result = await syncIvraDirectory({ directoryPath, resourcesPath, mergeRecommendedPermissions })
      // The local settings take effect without the user's trust, so an agent must not extend them.
      if (mergeRecommendedPermissions && !requestedByAgent) {
        // A failure here marks the result invalid but keeps the rest of it, including the
        // workflow. The message goes into both lists, unless a list already has it.
        await allowLocally(directoryPath, RECOMMENDED_PERMISSIONS).catch((error: Error) => {
          result.valid = false
          for (const list of [result.errors, result.fileErrors])
            if (!list.includes(error.message)) list.push(error.message)
        })
      }
      // The sync has blocked the main process for up to a frame, and seeding and encoding the workflow take another.
      await nextTurn()
      if (result.workflow) seedStatuses(needs, directoryPath, result.workflow)
      // The mode is detected after the sync, so it describes the folders as the sync left them.
      return create(SyncIvraDirectoryResponseSchema, { ...result, directoryMode: detectMode(directoryPath) })
    },
    async readIvraDirectory({ directoryPath }) {
      await pathExists(directoryPath)
      const result = readIvraDirectory(directoryPath)
      // Reading, seeding and encoding the workflow each block the main process for a part of a frame.
      await nextTurn()
      if (result.workflow) seedStatuses(needs, directoryPath, result.workflow)
      return create(ReadIvraDirectoryResponseSchema, result)
    },
    detectDirectoryMode: async ({ directoryPath }) =>
      create(DetectDirectoryModeResponseSchema, { mode: detectMode(directoryPath) }),
    // The registry is added because assembling the identity segment calls other services through
    // it.
    getIvraCommandPrompt: async (request) =>
      create(GetIvraCommandPromptResponseSchema, await assembleCommandPrompt({ ...needs, registry }, request)),
    async getEpicBuildPrompt() {
      const path = stockCommand(resourcesPath, 'build-epic.md')
      // A missing file is reported as the content itself, so callers receive this sentence where
      // the prompt would be.
      const missing = `${join(resourcesPath, 'ivra', 'commands', 'build-epic.md')} not found`
      return create(GetEpicBuildPromptResponseSchema, { content: path ? await readFile(path, 'utf8') : missing })
    },
    async commitSetupChanges({ directoryPath }) {
      try {
        const outcome = await commitSetupChanges(directoryPath, createLoginLookup(needs))
        return create(CommitSetupChangesResponseSchema, { success: true, ...outcome })
      } catch (error) {
        // Covers thrown values that are not errors as well as errors with an empty message, so the
        // response always has some text.
        const message = (error instanceof Error && error.message) || 'Commit failed'
        // Only this error class carries a command; for other errors the field stays unset.
        const command = error instanceof SetupCommitError ? error.command : undefined
        return create(CommitSetupChangesResponseSchema, { success: false, error: message, command })
      }
    },
  })
}

/** Whether a project has no workflow yet. The worktrees of its agents lack it too until it is committed. */
function isNewProject({ connection }: IvraDirectoryNeeds, directory: string): boolean {
  // A directory that does not exist is not a new project either. These checks come first and spare
  // the database query when a workflow is present.
  if (!existsSync(directory) || existsSync(join(directory, WORKFLOW_PATH))) return false
  return connection.isOpen() && findProjectByDirectory(connection, directory) !== undefined
}

/**
 * Looks only at whether the two folders exist, not at what they contain.
 */
function detectMode(directory: string): DirectoryMode {
  const hasIvra = existsSync(join(directory, '.ivra'))
  const hasHavrindel = existsSync(join(directory, '.havrindel'))
  if (hasIvra) return hasHavrindel ? DirectoryMode.BOTH : DirectoryMode.IVRA_ONLY
  return hasHavrindel ? DirectoryMode.HAVRINDEL_ONLY : DirectoryMode.NONE
}

/** Only for a project's own directory: its worktrees share the tracker. */
function seedStatuses(needs: IvraDirectoryNeeds, directory: string, { tracker, statuses }: WorkflowSchema): void {
  const { connection, seedLocalTracker } = needs
  // The connection is tested before the lookup below queries it. Projects with an external
  // tracker, or without statuses, are left alone.
  if (!connection.isOpen() || tracker?.provider !== 'local' || statuses.length === 0) return
  // The lookup goes by directory, and a worktree's path belongs to no project record, so the
  // seeding ends here for it.
  const project = findProjectByDirectory(connection, directory)
  if (!project) return
  // The id decides, not the display name: a status with the id "done" is closed even if it is
  // renamed "Shipped", and one merely named "Done" stays open. The order of the workflow is kept.
  const seeded = statuses.map(({ id, name }) => ({ id, name, state: id === 'done' ? 'CLOSED' : 'OPEN' }) as const)
  seedLocalTracker(project.id, seeded)
}
