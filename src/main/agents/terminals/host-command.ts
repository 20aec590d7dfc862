import { resolveDefaultShell } from '@main/core/environment/default-shell'
import type { PtySpawnRequest } from '@shared/terminals'
import { commandOf, resolveClaudeCode } from '../programs/find-program'
import { inheritedVariables } from '../start/agent-environment'
import { optionArguments, withOptionFiles } from './option-files'
import { injectShellIntegration } from './shell-integration'
import type { TerminalCommand } from './terminal-command'

const PERMISSION_OPTION = '--permission-prompt-tool'
/** Claude Code knows a tool of an MCP server only by its full name. */
const PERMISSION_TOOL = 'mcp__havrindel__havrindel_permission'

/** The command of a terminal on this machine: the requested program itself, or an interactive shell. */
export async function hostCommandOf(request: PtySpawnRequest): Promise<TerminalCommand> {
  const { cwd, shell, args = [], optionFiles = {} } = request
  const env = { ...inheritedVariables(), COLORTERM: 'truecolor', ...request.env }
  if (!request.directExec) {
    const program = shell || resolveDefaultShell()
    return withOptionFiles(injectShellIntegration({ program, args, cwd, env }), optionFiles)
  }
  if (shell && shell !== 'claude') return { program: shell, args, cwd, env }

  // On Windows an installation by npm resolves to its script.
  const [program, claudeArgs] = commandOf(await resolveClaudeCode(), withPermissionTool(args))
  const command = withOptionFiles({ program, args: claudeArgs, cwd, env }, optionFiles)
  const { temporaryFolder } = command
  return temporaryFolder
    ? { ...command, args: [...claudeArgs, ...optionArguments(optionFiles, temporaryFolder)] }
    : command
}

export function withPermissionTool(args: string[]): string[] {
  return args.includes(PERMISSION_OPTION) ? args : [...args, PERMISSION_OPTION, PERMISSION_TOOL]
}
