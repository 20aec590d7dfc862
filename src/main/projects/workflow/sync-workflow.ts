import { realpathSync } from 'node:fs'
import { basename } from 'node:path'
import { create, fromJson, toJson, toJsonString } from '@bufbuild/protobuf'
import { readProjectFile, UnsafeProjectPathError, writeProjectFile } from '@main/core/files/project-file'
import { detectDefaultBranch } from '@main/core/git/default-branch'
import { listWorktrees } from '@main/core/git/worktree-list'
import { logger } from '@main/core/logging/logger'
import { hostOf, publicHosts } from '@main/integrations'
import { DEFAULT_DISPATCH_LABEL } from '@shared/dispatch'
import {
  type CustomWorkflowSchema,
  CustomWorkflowSchemaSchema,
  StatusOptionSchema,
  TrackerConfigSchema,
  type WorkflowSchema,
  WorkflowSchemaSchema,
} from '@shared/schema/havrindel/v2/workflow_pb'
import { readWorkflowText } from '../records/load-workflow'
import { describeDispatchLabel, parseJson, parseWorkflow, WORKFLOW_FILE, WORKFLOW_PATH } from '../records/workflow-file'
import { buildDefaultWorkflow } from './default-workflow'
import { writeJsonFile } from './json-file'
import { addStockCommands } from './stock-commands'
import { validateWorkflow } from './validate-workflow'

/** The initial text for a missing workflow file. */
export async function initialWorkflow(directory: string): Promise<string> {
  const project = await projectOf(directory)
  // A worktree lacks the file while the project has not pushed it, or keeps it out of git.
  const own = project === directory ? undefined : readWorkflowText(project)
  if (own !== undefined) return own

  return toJsonString(WorkflowSchemaSchema, buildDefaultWorkflow(basename(project), await detectDefaultBranch(project)))
}

/**
 * Completes the workflow file, or creates it from the text `initial`. An invalid file is not rewritten: that would
 * drop everything under a mistyped key.
 */
export function syncWorkflow(directory: string, initial: string, errors: string[]): WorkflowSchema | undefined {
  const read = orReport(errors, WORKFLOW_FILE, () => readWorkflow(directory, initial))
  if (!read) return undefined

  const { workflow } = read
  const isTrackerNew = completeTracker(workflow)
  const summary = `tracker provider = ${workflow.tracker?.provider}, ${describeDispatchLabel(workflow)}`
  logger.debug('workflow', 'syncIvraDirectory', `Read the workflow of ${directory}: ${summary}`)

  const mistakes = validateWorkflow(workflow)
  errors.push(...mistakes)
  if (mistakes.length > 0) return workflow
  const isStockNew = addStockCommands(workflow)
  if (!read.isStored || isTrackerNew || isStockNew)
    writeJsonFile(directory, WORKFLOW_PATH, toJson(WorkflowSchemaSchema, workflow))
  return workflow
}

/** The workflows that users have made for themselves. */
export function readCustomWorkflows(directory: string, errors: string[]): CustomWorkflowSchema | undefined {
  const file = 'custom-workflows.json'
  return orReport(errors, file, () => {
    const text = readProjectFile(directory, `.ivra/${file}`)
    return text === undefined ? undefined : fromJson(CustomWorkflowSchemaSchema, parseJson(text))
  })
}

function readWorkflow(directory: string, initial: string): { workflow: WorkflowSchema; isStored: boolean } {
  const stored = readProjectFile(directory, WORKFLOW_PATH)
  const text = stored ?? initial
  try {
    return { workflow: parseWorkflow(text), isStored: stored !== undefined }
  } catch (error) {
    // Other readers refuse the file while it has keys that the schema lacks.
    const workflow = parseWorkflow(text, { ignoreUnknownFields: true })
    // They may come from a newer version of Ivra. The folder is kept out of git.
    const copy = `.ivra/scratch/${WORKFLOW_FILE}`
    writeProjectFile(directory, copy, text)
    const message = `Leaving out what Ivra does not know in ${directory}: ${error}. The file as it was is in ${copy}`
    logger.warn('workflow', 'syncIvraDirectory', message)
    return { workflow, isStored: false }
  }
}

function orReport<T>(errors: string[], file: string, read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (error instanceof UnsafeProjectPathError) throw error
    errors.push(`Failed to parse ${file}: ${(error as Error).message}`)
    return undefined
  }
}

/** Fills in the local tracker when the workflow names none; true if it did. */
function completeTracker(workflow: WorkflowSchema): boolean {
  const { gitlab } = workflow.scm ?? {}
  if (gitlab) gitlab.host ||= hostOf(publicHosts().gitlab)
  if (workflow.tracker?.provider) return false

  const tracker = workflow.tracker ?? create(TrackerConfigSchema)
  workflow.tracker = tracker
  tracker.provider = 'local'
  tracker.label ||= DEFAULT_DISPATCH_LABEL
  for (const { id } of workflow.statuses) {
    if (id) tracker.statusOptions[id] ??= create(StatusOptionSchema, { optionId: id })
  }
  return true
}

/** The directory that a worktree was made from, or the given one. */
async function projectOf(directory: string): Promise<string> {
  const [project, ...worktrees] = await listWorktrees(directory).catch(() => [])
  const path = realpathSync.native(directory)
  return project && worktrees.some((worktree) => worktree.path === path) ? project.path : directory
}
