import { randomUUID } from 'node:crypto'
import { logger } from '@main/core/logging/logger'
import type { RepositoryRow, TabRow } from '@main/projects'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { OptionFiles, PtySpawnRequest } from '@shared/terminals'
import { withPermissionTool } from '../terminals/host-command'
import { optionArguments } from '../terminals/option-files'
import type { TerminalCommand } from '../terminals/terminal-command'
import type { IsolatedPlaces } from './create-isolation'
import { endInside } from './end-inside'
import { isolatedCommand } from './isolated-command'
import { REMOVE_AT_END } from './isolated-option-files'
import { type AgentPlacement, type ContainerContext, IsolationError, type SandboxContext } from './isolation'
import { runIsolationProgram } from './run-isolation-program'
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
  request: PtySpawnRequest,
  { project, onEnd }: TerminalOwner,
): Promise<TerminalCommand | undefined> {
  const { tabId, runId, cwd, directExec, shell = 'claude', args = [], env, resumeSessionId, optionFiles = {} } = request
  // Its chat follows Claude Code's session records, which stay inside the sandbox.
  if (directExec && project.runtime_target === RuntimeTarget.DOCKER_SANDBOX) {
    const message = 'The terminal chat engine cannot follow an agent in a Docker sandbox. Choose the SDK engine.'
    throw new IsolationError('SANDBOX_PREFLIGHT_FAILED', message)
  }
  const isResume = Boolean(resumeSessionId)
  const agent = { tabId, runId, runtime: 'claude', worktreePath: cwd, isResume, onEnd } as const
  const place = await places.resolveIsolation(project, agent)
  if (place.kind === 'host') return undefined
  // An agent that Ivra ends outlives the program that has started it there.
  onEnd((ending) => ending && endInside(place, 'KILL'))

  logger.info('terminal', 'spawn', `Spawning PTY in ${place.kind} mode`, { directory: place.directory })
  const folder = `/tmp/ivra-options-${randomUUID()}`
  const claudeArgs = () => [...withPermissionTool(args), ...optionArguments(optionFiles, folder)]
  const inside = directExec ? [shell, ...(shell === 'claude' ? claudeArgs() : args)] : ['bash']
  await copyOptionFiles(place, optionFiles, folder)
  const command = isolatedCommand(place, ['sh', '-c', REMOVE_AT_END, folder, ...inside], { hasTerminal: true })
  return { ...command, cwd, env: { ...process.env, ...env, ...command.env } }
}

const COPY_TIMEOUT_MS = 60_000

/** By the standard input, since every user of this machine can read a program's arguments. */
async function copyOptionFiles(place: SandboxContext | ContainerContext, files: OptionFiles, folder: string) {
  const script = 'umask 077; mkdir -p "$0" && cat > "$0/$1"'
  for (const [option, input] of Object.entries(files)) {
    const { program, args, env } = isolatedCommand(place, ['sh', '-c', script, folder, option])
    await runIsolationProgram(program, args, { env, input, timeout: COPY_TIMEOUT_MS })
  }
}
