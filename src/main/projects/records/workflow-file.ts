import { fromJson } from '@bufbuild/protobuf'
import { type WorkflowSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'

export const WORKFLOW_FILE = 'workflows.json'
export const WORKFLOW_PATH = `.ivra/${WORKFLOW_FILE}`

/** Fails for a key that the schema lacks, unless `ignoreUnknownFields` is set. */
export function parseWorkflow(text: string, options: { ignoreUnknownFields?: boolean } = {}): WorkflowSchema {
  return fromJson(WorkflowSchemaSchema, parseJson(text), options)
}

/** Also takes text that begins with a byte order mark, which some editors on Windows write. */
export function parseJson(text: string) {
  return JSON.parse(text.replace(/^\uFEFF/, ''))
}

/** For the log: what marks the issues that are dispatched to agents. */
export function describeDispatchLabel(workflow: WorkflowSchema): string {
  const label = workflow.tracker?.label
  return `dispatch label = ${label ? `"${label}"` : '(none configured — dispatch falls back to "ivra")'}`
}
