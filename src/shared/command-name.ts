/** The name under which a command's prompt is loaded: "commands/custom/triage.md" gives "triage". */
export function commandNameOfPath(commandPath: string): string {
  return commandPath.replace(/^commands\/(custom\/)?/, '').replace(/\.md$/, '')
}
