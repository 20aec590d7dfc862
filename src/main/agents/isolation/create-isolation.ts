import { logger } from '@main/core/logging/logger'
import { tokenOfRun } from '@main/core/settings/run-token'
import { readSettings } from '@main/core/settings/settings-service'
import type { RepositoryRow } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { createContainers } from './container/create-containers'
import { type AgentPlacement, bridgeUrlOf, type Isolation, IsolationError, type OpenBridge } from './isolation'
import { createSandboxes, type Sandboxes, type SandboxesNeeds } from './sandbox/create-sandboxes'

const DEFAULT_BRIDGE_PORT = 19275

export interface IsolationNeeds extends SandboxesNeeds {
  /** Does nothing while the HTTP bridge listens with this port and token. */
  startHttp(configuration: { port: number; token: string }): Promise<void>
}

export interface IsolatedPlaces {
  sandboxes: Sandboxes
  stopContainers(): Promise<void>
  /** Prepares the place in which a project runs its agents; throws an `IsolationError` when it cannot. */
  resolveIsolation(project: RepositoryRow | undefined, agent: AgentPlacement): Promise<Isolation>
}

/** The sandboxes and dev containers in which projects can run their agents. */
export function createIsolation(needs: IsolationNeeds): IsolatedPlaces {
  const openBridge: OpenBridge = async (logCategory, run) => {
    const { bridgeHttpPort, bridgeHttpToken: token } = readSettings(needs.connection)
    const port = bridgeHttpPort || DEFAULT_BRIDGE_PORT
    await needs.startHttp({ port, token }).catch((error) => {
      logger.error(logCategory, 'resolve', `HTTP bridge start FAILED (port=${port})`, error)
      if (error.code !== 'EADDRINUSE') throw error
      const advice = 'Choose another one under Settings, Advanced, or end that program.'
      throw new Error(`Port ${port}, on which agents reach Ivra, is in use by another program. ${advice}`, {
        cause: error,
      })
    })
    return { port, bridge: { url: bridgeUrlOf(port), token: tokenOfRun(token, run) } }
  }
  const sandboxes = createSandboxes(needs, openBridge)
  const containers = createContainers(needs.endpoint, openBridge)

  async function resolveIsolation(project: RepositoryRow | undefined, agent: AgentPlacement): Promise<Isolation> {
    if (project?.runtime_target !== RuntimeTarget.DOCKER_SANDBOX) sandboxes.noteAgentOnHost(agent)
    switch (project?.runtime_target) {
      case RuntimeTarget.DOCKER_SANDBOX:
        return failingAs('SANDBOX_PREFLIGHT_FAILED', () => {
          if (agent.runtime === 'codex') throw new Error('Codex cannot run in a Docker sandbox or a dev container.')
          // The preflight checks only know where these two keep their records.
          agent.runtime satisfies 'claude' | 'opencode'
          return sandboxes.resolveSandboxContext(project, agent)
        })
      case RuntimeTarget.DEVCONTAINER_LOCAL:
      case RuntimeTarget.DEVCONTAINER_REMOTE:
        return failingAs('CONTAINER_PREFLIGHT_FAILED', () => {
          if (agent.runtime !== 'claude') throw new Error('Only Claude runs in a dev container. Choose a Claude model.')
          return containers.resolveContainerContext(project, agent)
        })
      default:
        return { kind: 'host' }
    }
  }

  return { sandboxes, stopContainers: containers.stopAll, resolveIsolation }
}

async function failingAs(code: IsolationError['code'], resolve: () => Promise<Isolation>): Promise<Isolation> {
  try {
    return await resolve()
  } catch (error) {
    throw new IsolationError(code, errorMessageOf(error), { cause: error })
  }
}
