import { resolveDefaultShell } from '@main/core/environment/default-shell'
import type { PtySpawnRequest } from '@shared/terminals'
import { resolveClaudeCode } from '../programs/find-program'
import { injectShellIntegration } from './shell-integration'
import type { TerminalCommand } from './terminal-command'

const PERMISSION_OPTION = '--permission-prompt-tool'
/** Claude Code knows a tool of an MCP server only by its full name. */
const PERMISSION_TOOL = 'mcp__havrindel__havrindel_permission'

/** The command of a terminal on this machine: the requested program itself, or an interactive shell. */
export async function hostCommandOf(request: PtySpawnRequest): Promise<TerminalCommand> {
  const { cwd, shell, args = [] } = request
  const env = { ...process.env, COLORTERM: 'truecolor', ...request.env }
  if (!request.directExec) return injectShellIntegration({ program: shell || resolveDefaultShell(), args, cwd, env })
  if (shell && shell !== 'claude') return { program: shell, args, cwd, env }

  const program = await resolveClaudeCode()
  const claudeArgs = withPermissionTool(args)
  // On Windows an installation by npm resolves to its script.
  if (/\.[cm]?js$/.test(program)) return { program: process.execPath, args: [program, ...claudeArgs], cwd, env }
  return { program, args: claudeArgs, cwd, env }
}

export function withPermissionTool(args: string[]): string[] {
  return args.includes(PERMISSION_OPTION) ? args : [...args, PERMISSION_OPTION, PERMISSION_TOOL]
}
