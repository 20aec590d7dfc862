import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { RepositoryRow } from '@main/projects'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { endMarked } from '../end-inside'
import { TAB_VARIABLE } from '../isolated-command'
import {
  type AgentPlacement,
  type BridgeAccess,
  type ContainerContext,
  type OpenBridge,
  subfolderOf,
} from '../isolation'
import { assertPassed } from '../preflight'
import { succeeds } from '../run-isolation-program'
import { storeToken } from './bridge-token'
import { validateContainerBeforeSpawn } from './container-checks'
import { DevContainerManager } from './dev-containers'

/** The dev containers of projects, and the windows' requests about them. */
export function createContainers(endpoint: WindowEndpoint, openBridge: OpenBridge) {
  const manager = new DevContainerManager((event) => {
    logger.debug('devcontainer', 'event', `Container status → ${event.status}`, event)
    endpoint.broadcast('container.onStatusChanged', event)
  })
  // The manager logs its failures.
  endpoint.on('container.stop', (_, folder) => void succeeds(manager.stop(folder)))
  endpoint.on('container.restart', (_, folder) => void succeeds(manager.restart(folder)))

  /** The bridge's URL when each running container passed its checks. A container has a new state after each start. */
  const passedChecks = new WeakMap<object, string>()

  async function resolveContainerContext(project: RepositoryRow, agent: AgentPlacement): Promise<ContainerContext> {
    const repoRoot = project.directory_path
    // The settings show the context only for a remote container, and keep it after a switch to a local one.
    const dockerContext =
      (project.runtime_target === RuntimeTarget.DEVCONTAINER_REMOTE && project.docker_context) || undefined
    const { bridge } = await openBridge('devcontainer', agent)
    await manager.up(repoRoot, dockerContext)
    await checkContainer(repoRoot, agent.tabId, bridge)
    // An agent of a killed Ivra may still finish its turn.
    await succeeds(manager.exec(repoRoot, endMarked(`${TAB_VARIABLE}=${agent.tabId}`)))
    const directory = await directoryInContainer(repoRoot, agent.worktreePath ?? repoRoot)
    return { kind: 'container', tabId: agent.tabId, runId: agent.runId, repoRoot, directory, dockerContext, bridge }
  }

  /**
   * Also stores the run's token in the container. The other checks take many seconds, and one is a paid request, so a
   * container that runs on passes them only once.
   */
  async function checkContainer(folder: string, tabId: string, bridge: BridgeAccess): Promise<void> {
    if (passedChecks.get(manager.stateOf(folder) ?? {}) === bridge.url) {
      if (await succeeds(storeToken(manager, folder, tabId, bridge))) return
    }
    assertPassed('Container', await validateContainerBeforeSpawn(manager, folder, tabId, bridge))
    const state = manager.stateOf(folder)
    if (state) passedChecks.set(state, bridge.url)
  }

  /** Fails when the container cannot use the worktree: in the workspace folder the agent would change the user's checkout. */
  async function directoryInContainer(folder: string, worktreePath: string): Promise<string | undefined> {
    const directory = subfolderOf(folder, worktreePath) ?? worktreePath
    if (!directory) return undefined
    if (await succeeds(manager.exec(folder, ['git', '-C', directory, 'rev-parse', '--git-dir']))) return directory
    throw new Error(
      `The container cannot use the agent's worktree ${worktreePath}. Mount the project and the folder of its worktrees at the paths that they have on this computer.`,
    )
  }

  return { resolveContainerContext, stopAll: () => manager.stopAll() }
}
