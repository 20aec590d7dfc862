import { isAbsolute, relative, sep } from 'node:path'
import type { AgentRuntime, RunReference } from '@shared/agent-sessions'
import type { OpenCodeServer } from '../opencode/opencode-client'
import type { SessionScope } from '../sessions/sessions'

/** The name under which Docker lets a container reach its host. */
const DOCKER_HOST_ALIAS = 'host.docker.internal'

/** The place in which an agent runs. */
export type Isolation = { kind: 'host' } | SandboxContext | ContainerContext

interface IsolatedPlace extends RunReference {
  /** The project's directory on the host. */
  repoRoot: string
  /** The agent's working directory inside. A container's is absent for the workspace folder, and may be relative to it. */
  directory?: string
  bridge: BridgeAccess
}

export interface SandboxContext extends IsolatedPlace {
  kind: 'sandbox'
  sandboxName: string
  directory: string
  /** The host directory in which the sandbox keeps its agents' transcripts. */
  dataDirectory: string
  /** Waits for a restart of the sandbox, and starts one that has died. Rejects when the sandbox has been stopped. */
  whenRunning(): Promise<void>
  openCodeServer: OpenCodeServer
}

export interface ContainerContext extends IsolatedPlace {
  kind: 'container'
  dockerContext?: string
}

/** The address of Ivra's HTTP bridge, and the token of one run. */
export interface BridgeAccess {
  url: string
  token: string
}

/** The agent that needs a place. */
export interface AgentPlacement extends RunReference, Pick<SessionScope, 'onEnd'> {
  runtime: AgentRuntime
  /** On the host. */
  worktreePath: string | undefined
  isResume: boolean
}

/** Has the HTTP bridge listen with the port and token of the settings, and gives the run's access to it. */
export type OpenBridge = (logCategory: string, run: RunReference) => Promise<{ port: number; bridge: BridgeAccess }>

export const bridgeUrlOf = (port: number) => `http://${DOCKER_HOST_ALIAS}:${port}`

/** The way from a host folder to a path inside it, with forward slashes. Empty for the folder, undefined outside it. */
export function subfolderOf(folder: string, path: string): string | undefined {
  const way = relative(folder, path)
  const steps = way.split(sep)
  return isAbsolute(way) || steps[0] === '..' ? undefined : steps.join('/')
}

/** The project's sandbox or container is not ready. Its agents never run on the host instead. */
export class IsolationError extends Error {
  override readonly name = 'IsolationError'
  readonly code: 'SANDBOX_PREFLIGHT_FAILED' | 'CONTAINER_PREFLIGHT_FAILED'

  constructor(code: IsolationError['code'], message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}
