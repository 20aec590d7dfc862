import { lstatSync, realpathSync } from 'node:fs'
import { basename, join } from 'node:path'
import { create, fromJson, toJson, toJsonString } from '@bufbuild/protobuf'
import { logger } from '@main/core/logging/logger'
import { hostOf, publicHosts } from '@main/integrations'
import {
  type CustomWorkflowSchema,
  CustomWorkflowSchemaSchema,
  StatusOptionSchema,
  TrackerConfigSchema,
  type WorkflowSchema,
  WorkflowSchemaSchema,
} from '@shared/schema/havrindel/v2/workflow_pb'
import { currentBranch, listWorktrees } from '../git/worktrees'
import { buildDefaultWorkflow } from './default-workflow'
import { readFileInside } from './file-inside'
import { writeJsonFile } from './json-file'
import { addStockCommands } from './stock-commands'
import { validateWorkflow } from './validate-workflow'
import { describeDispatchLabel, parseWorkflow, WORKFLOW_FILE } from './workflow-file'

/** What a missing workflow file begins with, as text. */
export async function initialWorkflow(directory: string): Promise<string> {
  const project = await projectOf(directory)
  // A worktree lacks the file while the project has not pushed it, or keeps it out of git.
  const own = project === directory ? undefined : readFileInside(join(project, '.ivra'), WORKFLOW_FILE)
  if (own !== undefined) return own

  return toJsonString(WorkflowSchemaSchema, buildDefaultWorkflow(basename(project), await currentBranch(project)))
}

/**
 * Completes the workflow file, or creates it from the text `initial`. One with mistakes is left alone: a mistyped key may
 * hold half of it.
 */
export function syncWorkflow(ivra: string, initial: string, errors: string[]): WorkflowSchema | undefined {
  const path = join(ivra, WORKFLOW_FILE)
  const read = orReport(errors, WORKFLOW_FILE, () => readWorkflow(ivra, initial))
  if (!read) return undefined

  const { workflow } = read
  const isTrackerNew = completeTracker(workflow)
  const summary = `tracker provider = ${workflow.tracker?.provider}, ${describeDispatchLabel(workflow)}`
  logger.debug('workflow', 'syncIvraDirectory', `Read ${path}: ${summary}`)

  const mistakes = validateWorkflow(workflow)
  errors.push(...mistakes)
  if (mistakes.length > 0) return workflow
  const isStockNew = addStockCommands(workflow)
  if (!read.isStored || isTrackerNew || isStockNew) writeJsonFile(path, toJson(WorkflowSchemaSchema, workflow))
  return workflow
}

/** The workflows that users have made for themselves. */
export function readCustomWorkflows(ivra: string, errors: string[]): CustomWorkflowSchema | undefined {
  const file = 'custom-workflows.json'
  return orReport(errors, file, () => {
    const text = readIvraFile(ivra, file)
    return text === undefined ? undefined : fromJson(CustomWorkflowSchemaSchema, JSON.parse(text))
  })
}

function readWorkflow(ivra: string, initial: string): { workflow: WorkflowSchema; isStored: boolean } {
  const stored = readIvraFile(ivra, WORKFLOW_FILE)
  const text = stored ?? initial
  try {
    return { workflow: parseWorkflow(text), isStored: stored !== undefined }
  } catch (error) {
    // Other readers refuse the file while it has keys that the schema lacks.
    const workflow = parseWorkflow(text, { ignoreUnknownFields: true })
    logger.warn('workflow', 'syncIvraDirectory', `Leaving out what Ivra does not know in ${ivra}: ${error}`)
    return { workflow, isStored: false }
  }
}

/** Nothing when there is no such file. */
function readIvraFile(ivra: string, name: string): string | undefined {
  const text = readFileInside(ivra, name)
  if (text === undefined && lstatSync(join(ivra, name), { throwIfNoEntry: false })) {
    throw new Error('it leads to something that is not a file in .ivra')
  }
  return text
}

function orReport<T>(errors: string[], file: string, read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    errors.push(`Failed to parse ${file}: ${(error as Error).message}`)
    return undefined
  }
}

/** Issues live in Ivra until a tracker is named; whether that had to be written down. */
function completeTracker(workflow: WorkflowSchema): boolean {
  const { gitlab } = workflow.scm ?? {}
  if (gitlab) gitlab.host ||= hostOf(publicHosts().gitlab)
  if (workflow.tracker?.provider) return false

  const tracker = workflow.tracker ?? create(TrackerConfigSchema)
  workflow.tracker = tracker
  tracker.provider = 'local'
  tracker.label ||= 'ivra'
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
