import { logger } from '@main/core/logging/logger'
import type { RepositoryRow, TabRow } from '@main/projects'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { PtySpawnRequest } from '@shared/terminals'
import { withPermissionTool } from '../terminals/host-command'
import type { TerminalCommand } from '../terminals/terminal-command'
import type { IsolatedPlaces } from './create-isolation'
import { isolatedCommand } from './isolated-command'
import { type AgentPlacement, IsolationError } from './isolation'
import { sandboxExecWith } from './sandbox/sbx'

interface TerminalOwner extends Pick<AgentPlacement, 'onEnd'> {
  project: RepositoryRow
  /** The terminal's own tab, or the one that holds its sub-tab. */
  tab: TabRow
  isRunConfig: boolean
}

/**
 * The command that runs a terminal inside its project's sandbox or container; undefined for one that belongs on the
 * host. Throws when that place is not available.
 */
export async function isolateTerminal(
  places: IsolatedPlaces,
  request: PtySpawnRequest,
  owner: TerminalOwner,
): Promise<TerminalCommand | undefined> {
  const { project, tab, isRunConfig } = owner
  const { cwd, env: variables = {} } = request
  if (request.runtime || request.directExec) return isolateAgent(places, request, owner)

  const isSwitchedOn = isRunConfig ? project.run_code_in_sandbox : project.open_terminals_in_sandbox
  if (project.runtime_target !== RuntimeTarget.DOCKER_SANDBOX) return undefined
  if (!isSwitchedOn) {
    logger.debug('sandbox', 'resolve', 'Sandbox terminal routing disabled by setting')
    return undefined
  }
  const { sandboxName, directory } = await places.sandboxes.resolveSandboxTerminalContext(project, tab, cwd)
  logger.info('terminal', 'spawn', 'Spawning PTY in sandbox mode', { sandboxName, directory })
  const { args, env } = sandboxExecWith(variables, sandboxName, ['bash'], { mode: '-it', directory })
  return { program: 'sbx', args, cwd, env: { ...process.env, ...env } }
}

async function isolateAgent(
  places: IsolatedPlaces,
  { tabId, runId, cwd, directExec, shell = 'claude', args = [], env, resumeSessionId }: PtySpawnRequest,
  { project, onEnd }: TerminalOwner,
): Promise<TerminalCommand | undefined> {
  // Its chat follows Claude Code's session records, which stay inside the sandbox.
  if (directExec && project.runtime_target === RuntimeTarget.DOCKER_SANDBOX) {
    const message = 'The terminal chat engine cannot follow an agent in a Docker sandbox. Choose the SDK engine.'
    throw new IsolationError('SANDBOX_PREFLIGHT_FAILED', message)
  }
  const isResume = Boolean(resumeSessionId)
  const agent = { tabId, runId, runtime: 'claude', worktreePath: cwd, isResume, onEnd } as const
  const place = await places.resolveIsolation(project, agent)
  if (place.kind === 'host') return undefined

  logger.info('terminal', 'spawn', `Spawning PTY in ${place.kind} mode`, { directory: place.directory })
  const inside = directExec ? [shell, ...(shell === 'claude' ? withPermissionTool(args) : args)] : ['bash']
  const command = isolatedCommand(place, inside, { hasTerminal: true })
  return { ...command, cwd, env: { ...process.env, ...env, ...command.env } }
}
