import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import type { ContainerStatusEvent } from '@shared/sandboxes'
import {
  type ProgramOutput,
  type RunOptions,
  runIsolationProgram,
  superviseIsolationProgram,
} from '../run-isolation-program'

const TIMEOUT_MS = 120_000
/** The first start builds the container's image. */
const UP_TIMEOUT_MS = 30 * 60_000

type ExecOptions = Pick<RunOptions, 'secret' | 'input'>

interface DevContainerState {
  status: ContainerStatusEvent['status']
  containerId?: string
  dockerContext?: string
}

/** Starts and stops dev containers, one per workspace folder, and runs commands in them. */
export class DevContainerManager {
  readonly #containers = new Map<string, DevContainerState>()
  readonly #pendingStarts = new Map<string, Promise<void>>()
  readonly #inTurn = createTurns()
  readonly #onStatus: (event: ContainerStatusEvent) => void

  constructor(onStatus: (event: ContainerStatusEvent) => void) {
    this.#onStatus = onStatus
  }

  isRunning(folder: string): boolean {
    return this.#containers.get(folder)?.status === 'running'
  }

  /** Another object after each start of the container. */
  stateOf(folder: string): object | undefined {
    return this.#containers.get(folder)
  }

  /** Joins a start that is under way. A container that runs in another Docker context is stopped first. */
  up(folder: string, dockerContext?: string): Promise<void> {
    const start =
      this.#pendingStarts.get(folder) ??
      this.#inTurn(folder, async () => {
        if (this.#containers.get(folder)?.dockerContext !== dockerContext) await this.#stop(folder)
        if (!this.isRunning(folder)) await this.#start(folder, dockerContext)
      }).finally(() => this.#pendingStarts.delete(folder))
    this.#pendingStarts.set(folder, start)
    return start
  }

  /** For a container that was stopped outside of Ivra. */
  upAgain(folder: string): Promise<void> {
    return this.#inTurn(folder, () => this.#start(folder, this.#containers.get(folder)?.dockerContext))
  }

  /** `secret` is blanked in everything that is logged, answered or thrown. */
  async exec(folder: string, command: string[], options: ExecOptions = {}): Promise<ProgramOutput> {
    if (!this.isRunning(folder)) throw new Error(`No running container for workspace: ${folder}`)
    const output = await this.#run(folder, 'devcontainer', buildExecArgs(folder, command), options)
    if (output.stderr) logger.warn('devcontainer', 'exec', output.stderr)
    return output
  }

  /** Waits for a start that is under way, whose container would otherwise be left running. */
  stop(folder: string): Promise<void> {
    return this.#inTurn(folder, () => this.#stop(folder))
  }

  async restart(folder: string): Promise<void> {
    const dockerContext = this.#containers.get(folder)?.dockerContext
    await this.stop(folder)
    await this.up(folder, dockerContext)
  }

  /** For the quit, which also breaks off every start that is under way. Never fails. */
  async stopAll(): Promise<void> {
    const running = [...this.#containers.keys()].filter((folder) => this.isRunning(folder))
    await Promise.allSettled(running.map((folder) => this.stop(folder)))
  }

  async #start(folder: string, dockerContext: string | undefined): Promise<void> {
    this.#setState(folder, { status: 'starting', dockerContext })
    try {
      const options = { timeout: UP_TIMEOUT_MS, env: dockerEnvironment(dockerContext) }
      const output = await superviseIsolationProgram('devcontainer', ['up', '--workspace-folder', folder], options)
      logOutput('up', output)
      this.#setState(folder, { status: 'running', containerId: containerIdOf(output.stdout), dockerContext })
    } catch (error) {
      this.#setState(folder, { status: 'stopped' })
      logger.error('devcontainer', 'up', `Failed to start container (workspace=${folder})`, error)
      throw error
    }
  }

  async #stop(folder: string): Promise<void> {
    const state = this.#containers.get(folder)
    if (!state) return
    this.#setState(folder, { ...state, status: 'stopping' })
    try {
      const output = await this.#run(folder, 'devcontainer', ['down', '--workspace-folder', folder]).catch((error) => {
        // Current versions of devcontainer have no "down".
        if (!state.containerId) throw error
        return this.#run(folder, 'docker', ['stop', state.containerId])
      })
      logOutput('down', output)
      this.#setState(folder, { status: 'stopped' })
    } catch (error) {
      this.#setState(folder, state)
      logger.error('devcontainer', 'down', `Failed to stop container (workspace=${folder})`, error)
      throw error
    }
  }

  #run(folder: string, program: string, args: string[], options: ExecOptions = {}): Promise<ProgramOutput> {
    const env = dockerEnvironment(this.#containers.get(folder)?.dockerContext)
    return runIsolationProgram(program, args, { timeout: TIMEOUT_MS, env, ...options })
  }

  #setState(workspaceFolder: string, state: DevContainerState): void {
    if (state.status === 'stopped') this.#containers.delete(workspaceFolder)
    else this.#containers.set(workspaceFolder, state)
    this.#onStatus({ workspaceFolder, status: state.status, containerId: state.containerId })
  }
}

/** The arguments of `devcontainer` that run a command in the folder's container. */
export function buildExecArgs(
  folder: string,
  command: string[],
  { cwd, variables = {} }: { cwd?: string; variables?: Record<string, string> } = {},
): string[] {
  return [
    ...['exec', '--workspace-folder', folder],
    ...Object.entries(variables).flatMap(([name, value]) => ['--remote-env', `${name}=${value}`]),
    ...(cwd ? ['sh', '-c', `cd ${shellQuote(cwd)} && exec ${command.map(shellQuote).join(' ')}`] : command),
  ]
}

export function dockerEnvironment(dockerContext: string | undefined): NodeJS.ProcessEnv {
  return dockerContext ? { DOCKER_CONTEXT: dockerContext } : {}
}

const shellQuote = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`

/** The result is the last line; progress may come before it. */
function containerIdOf(stdout: string): string | undefined {
  for (const text of [stdout, stdout.trim().split('\n').at(-1) ?? '']) {
    try {
      const { containerId } = JSON.parse(text)
      if (typeof containerId === 'string') return containerId
    } catch {
      // Not the result.
    }
  }
  return undefined
}

function logOutput(subcategory: string, { stdout, stderr }: ProgramOutput): void {
  if (stdout) logger.info('devcontainer', subcategory, stdout)
  if (stderr) logger.warn('devcontainer', subcategory, stderr)
}
