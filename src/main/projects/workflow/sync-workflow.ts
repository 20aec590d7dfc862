import { realpathSync } from 'node:fs'
import { basename } from 'node:path'
import { fromJson, toJson, toJsonString } from '@bufbuild/protobuf'
import { readProjectFile, UnsafeProjectPathError, writeProjectFile } from '@main/core/files/project-file'
import { detectDefaultBranch } from '@main/core/git/default-branch'
import { listWorktrees } from '@main/core/git/worktree-list'
import { logger } from '@main/core/logging/logger'
import {
  type CustomWorkflowSchema,
  CustomWorkflowSchemaSchema,
  type WorkflowSchema,
  WorkflowSchemaSchema,
} from '@shared/schema/havrindel/v2/workflow_pb'
import { readWorkflowText } from '../records/load-workflow'
import { describeDispatchLabel, parseJson, WORKFLOW_FILE, WORKFLOW_PATH } from '../records/workflow-file'
import { completeWorkflow } from './complete-workflow'
import { buildDefaultWorkflow } from './default-workflow'
import { writeJsonFile } from './json-file'

/** The initial text for a missing workflow file. */
export async function initialWorkflow(directory: string): Promise<string> {
  const project = await projectOf(directory)
  // A worktree lacks the file while the project has not pushed it, or keeps it out of git. The project itself lacks it on
  // a branch that is older than the file.
  const known = readWorkflowText(project)
  if (known !== undefined) return known

  return toJsonString(WorkflowSchemaSchema, buildDefaultWorkflow(basename(project), await detectDefaultBranch(project)))
}

/**
 * Creates the workflow file from the text `initial`, or completes it unless `keepsExisting` is set. An invalid file is not
 * rewritten: that would drop everything under a mistyped key.
 */
export function syncWorkflow(
  directory: string,
  { initial, keepsExisting }: { initial: string; keepsExisting: boolean },
  errors: string[],
): WorkflowSchema | undefined {
  const stored = readProjectFile(directory, WORKFLOW_PATH)
  const read = orReport(errors, WORKFLOW_FILE, () => completeWorkflow(stored ?? initial))
  if (!read) return undefined

  const { workflow, mistakes, unknownKeys, isExtended } = read
  const summary = `tracker provider = ${workflow.tracker?.provider}, ${describeDispatchLabel(workflow)}`
  logger.debug('workflow', 'syncIvraDirectory', `Read the workflow of ${directory}: ${summary}`)
  errors.push(...mistakes)
  const isOutdated = stored === undefined || (!keepsExisting && (isExtended || unknownKeys !== undefined))
  if (mistakes.length > 0 || !isOutdated) return workflow

  if (stored !== undefined && unknownKeys) {
    // They may come from a newer version of Ivra. The folder is kept out of git.
    const copy = `.ivra/scratch/${WORKFLOW_FILE}`
    writeProjectFile(directory, copy, stored)
    const message = `Leaving out what Ivra does not know in ${directory}: ${unknownKeys}. The file as it was is in ${copy}`
    logger.warn('workflow', 'syncIvraDirectory', message)
  }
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

export function orReport<T>(errors: string[], file: string, read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (error instanceof UnsafeProjectPathError) throw error
    errors.push(`Failed to parse ${file}: ${(error as Error).message}`)
    return undefined
  }
}

/** The directory that a worktree was made from, or the given one. */
async function projectOf(directory: string): Promise<string> {
  const [project, ...worktrees] = await listWorktrees(directory).catch(() => [])
  const path = realpathSync.native(directory)
  return project && worktrees.some((worktree) => worktree.path === path) ? project.path : directory
}
