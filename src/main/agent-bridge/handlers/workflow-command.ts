import { commandNameOfPath } from '@shared/command-name'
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
  const commands = new Map(Object.entries(workflow?.commands ?? {}))
  const usualPath = `commands/${name}.md`
  const command = commands.get(name) ?? [...commands.values()].find(({ prompt }) => prompt === usualPath)
  if (!command) return undefined
  const path = command.prompt || usualPath
  return { key: commandNameOfPath(path), displayName: command.name, path }
}
