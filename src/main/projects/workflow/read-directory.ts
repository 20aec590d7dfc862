import { existsSync } from 'node:fs'
import { readProjectFile, resolveProjectPath } from '@main/core/files/project-file'
import type { CustomWorkflowSchema, WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { readKnownWorkflow, storeKnownWorkflow } from '../records/known-workflow'
import { WORKFLOW_FILE, WORKFLOW_PATH } from '../records/workflow-file'
import { HOOK_FOLDER } from './agent-files'
import { completeWorkflow } from './complete-workflow'
import { collectFileErrors, reportUnsafePromptFiles } from './file-errors'
import { readJsonFile } from './json-file'
import { orReport, readCustomWorkflows } from './sync-workflow'

interface ReadResult {
  errors: string[]
  /** Those of `errors` that are not mistakes in a workflow: unsafe links and unreadable agent files. */
  fileErrors: string[]
  /** The last valid one while the file is missing or cannot be parsed. */
  workflow?: WorkflowSchema
  customWorkflows?: CustomWorkflowSchema
  /** Whether the directory had a workflow file before. */
  isWorkflowMissing: boolean
}

/**
 * Reads what a project's window shows. It must change no file there: the user may just have switched to a branch without
 * Ivra's files, and git refuses to switch back while they are in the way.
 */
export function readIvraDirectory(directory: string): ReadResult {
  if (!existsSync(directory)) throw new Error(`There is no directory ${directory}`)
  const workflowErrors: string[] = []
  const { fileErrors, unlessUnsafe, unlessFailing } = collectFileErrors()

  const file = unlessUnsafe(() => ({ text: readProjectFile(directory, WORKFLOW_PATH) }))
  const text = file?.text
  const read = text === undefined ? undefined : orReport(workflowErrors, WORKFLOW_FILE, () => completeWorkflow(text))
  workflowErrors.push(...(read?.mistakes ?? []))
  if (text !== undefined && read?.mistakes.length === 0) storeKnownWorkflow(directory, text)
  const known = read ? undefined : readKnownWorkflow(directory)

  const customWorkflows = unlessUnsafe(() => readCustomWorkflows(directory, workflowErrors))
  reportUnsafePromptFiles(directory, unlessUnsafe)
  unlessUnsafe(() => resolveProjectPath(directory, '.ivra/scripts', 'folder'))
  unlessFailing(() => readJsonFile(directory, '.mcp.json'))
  unlessUnsafe(() => resolveProjectPath(directory, HOOK_FOLDER, 'folder'))
  unlessFailing(() => readJsonFile(directory, '.claude/settings.json'))
  return {
    errors: [...workflowErrors, ...fileErrors],
    fileErrors: [...fileErrors],
    workflow: read?.workflow ?? (known === undefined ? undefined : completeWorkflow(known).workflow),
    customWorkflows,
    isWorkflowMissing: file !== undefined && text === undefined && known !== undefined,
  }
}
