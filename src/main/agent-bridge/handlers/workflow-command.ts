import { commandNameOfPath, findCommand } from '@shared/command-name'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'

export interface WorkflowCommand {
  /** The stem of the prompt file, by which windows know the command: "human-review" for `human_review`. */
  key: string
  displayName: string
  /** Relative to `.ivra`. */
  path: string
}

/** Finds a command by its key in the workflow, or by the stem of its prompt file. */
export function findWorkflowCommand(workflow: WorkflowSchema | undefined, name: string): WorkflowCommand | undefined {
  const command = workflow && findCommand(workflow, name)
  if (!command) return undefined
  const path = command.prompt || `commands/${name}.md`
  return { key: commandNameOfPath(path), displayName: command.name, path }
}
