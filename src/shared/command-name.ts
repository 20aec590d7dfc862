import type { CommandDefinition, WorkflowSchema } from './schema/havrindel/v2/workflow_pb'

/** The name under which a command's prompt is loaded: "commands/custom/triage.md" gives "triage". */
export function commandNameOfPath(commandPath: string): string {
  return commandPath.replace(/^commands\/(custom\/)?/, '').replace(/\.md$/, '')
}

/** Finds a command by its key, or by its prompt: `human_review` is also "human-review", after its file. */
export function findCommand({ commands }: WorkflowSchema, name: string): CommandDefinition | undefined {
  if (Object.hasOwn(commands, name)) return commands[name]
  return Object.values(commands).find(({ prompt }) => prompt && commandNameOfPath(prompt) === name)
}
