import { create } from '@bufbuild/protobuf'
import { hostOf, publicHosts } from '@main/integrations'
import { DEFAULT_DISPATCH_LABEL } from '@shared/dispatch'
import { StatusOptionSchema, TrackerConfigSchema, type WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { parseWorkflow } from '../records/workflow-file'
import { addStockCommands } from './stock-commands'
import { validateWorkflow } from './validate-workflow'

interface CompletedWorkflow {
  workflow: WorkflowSchema
  mistakes: string[]
  /** Why a strict reader refuses the text: it has keys that the schema lacks. */
  unknownKeys?: string
  /** Whether something was missing in the text. */
  isExtended: boolean
}

/**
 * Reads the text of a workflow file and adds the tracker and the stock commands that it lacks. Users may leave them out,
 * and older files do not have them. Throws for a text that is no workflow.
 */
export function completeWorkflow(text: string): CompletedWorkflow {
  const { workflow, unknownKeys } = parse(text)
  const isTrackerNew = completeTracker(workflow)
  const mistakes = validateWorkflow(workflow)
  const isStockNew = mistakes.length === 0 && addStockCommands(workflow)
  return { workflow, mistakes, unknownKeys, isExtended: isTrackerNew || isStockNew }
}

function parse(text: string): Pick<CompletedWorkflow, 'workflow' | 'unknownKeys'> {
  try {
    return { workflow: parseWorkflow(text) }
  } catch (error) {
    return { workflow: parseWorkflow(text, { ignoreUnknownFields: true }), unknownKeys: `${error}` }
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
