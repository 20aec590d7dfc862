import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import type { RepositoryRow } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { SandboxStatusEvent } from '@shared/sandboxes'
import { type ContainerShutdownBehavior, RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { SandboxRegistry } from './sandbox-registry'
import type { SandboxHandle, SandboxOpenParams } from './sandbox-runtime'

/** The sandbox of an open project window. */
interface Hold {
  params?: SandboxOpenParams
  /** Whether it counts as a reference in the registry: not after a failed start or a stop. */
  isCounted: boolean
}

interface WindowSandboxesNeeds {
  registry: SandboxRegistry
  push(event: SandboxStatusEvent): void
  shutdownBehaviorOf(projectId: string): ContainerShutdownBehavior | undefined
}

export type WindowSandboxes = ReturnType<typeof createWindowSandboxes>

/**
 * Keeps track of the sandboxes that project windows hold. A project's changes run one after
 * another, and none of the operations fails: a failure is logged and pushed as the status "degraded".
 */
export function createWindowSandboxes({ registry, push, shutdownBehaviorOf }: WindowSandboxesNeeds) {
  const holds = new Map<string, Hold>()
  const latestSettings = new Map<string, RepositoryRow>()
  /** Why a sandbox that is not held has failed. */
  const failures = new Map<string, string>()
  const inTurn = createTurns()

  const holdsOn = (name: string) => [...holds].filter(([, { params }]) => params?.sandboxName === name)

  function acquireForWindow(project: RepositoryRow): Promise<void> {
    return inTurn(project.id, () => {
      const hold = { params: openParamsOf(project), isCounted: false }
      holds.set(project.id, hold)
      return acquire(project.id, hold)
    })
  }

  function releaseForWindow(projectId: string): Promise<void> {
    const behavior = shutdownBehaviorOf(projectId)
    return inTurn(projectId, async () => {
      const { params, isCounted } = holds.get(projectId) ?? {}
      holds.delete(projectId)
      if (!params || !isCounted) return
      logger.info('sandbox', 'window-lifecycle', `Window ${projectId}: releasing sandbox "${params.sandboxName}"`)
      await registry.release(params.sandboxName, behavior).catch((error) => {
        logger.error('sandbox', 'window-lifecycle', `Window ${projectId}: FAILED to release sandbox`, error)
      })
    })
  }

  /** Moves an open window to the sandbox that its project's settings now name. Of waiting calls only the last counts. */
  function reconcile(project: RepositoryRow): Promise<void> {
    latestSettings.set(project.id, project)
    return inTurn(project.id, async () => {
      if (latestSettings.get(project.id) !== project) return
      latestSettings.delete(project.id)
      const hold = holds.get(project.id)
      if (!hold) return
      if (hold.params && hold.isCounted) await stop(hold.params.sandboxName)
      hold.params = openParamsOf(project)
      await acquire(project.id, hold)
    })
  }

  async function acquire(projectId: string, hold: Hold): Promise<void> {
    if (!hold.params || hold.isCounted) return
    const name = hold.params.sandboxName
    logger.info('sandbox', 'window-lifecycle', `Window ${projectId}: acquiring sandbox "${name}"`)
    failures.delete(name)
    push({ sandboxName: name, status: 'starting' })
    try {
      const handle = await registry.acquire(hold.params)
      hold.isCounted = true
      announce(handle)
    } catch (error) {
      fail(name, `Window ${projectId}: FAILED to acquire sandbox "${name}"`, error)
    }
  }

  /** Stops the sandbox for every window that holds it. */
  async function stop(name: string): Promise<void> {
    push({ sandboxName: name, status: 'stopping' })
    await registry.whenSettled(name)
    dropReferences(name)
    try {
      await registry.forceClose(name)
      push({ sandboxName: name, status: 'stopped' })
    } catch (error) {
      fail(name, `Failed to stop sandbox "${name}"`, error)
    }
  }

  /** Also starts a sandbox that was stopped or has failed to start, for the windows that name it. */
  async function restart(name: string): Promise<void> {
    push({ sandboxName: name, status: 'stopping' })
    try {
      const handle = await registry.restart(name)
      if (handle) announce(handle)
      else if (holdsOn(name).length === 0) push({ sandboxName: name, status: 'stopped' })
    } catch (error) {
      dropReferences(name)
      return fail(name, `Failed to restart sandbox "${name}"`, error)
    }
    const acquireAgain = async (id: string, hold: Hold) => holds.get(id) === hold && acquire(id, hold)
    await Promise.all(holdsOn(name).map(([id, hold]) => inTurn(id, () => acquireAgain(id, hold))))
  }

  /** The sandbox for an agent's start: waits while it is opening, and replaces a holder that has died. */
  async function readyHandle(projectId: string, name: string): Promise<SandboxHandle> {
    await inTurn(projectId, () => registry.whenSettled(name))
    try {
      const revived = await registry.replaceDeadHolder(name)
      if (revived) announce(revived)
    } catch (error) {
      dropReferences(name)
      fail(name, `Failed to start sandbox "${name}"`, error)
    }
    await registry.whenSettled(name)
    const handle = registry.get(name)
    if (handle) return handle
    const reason = failures.get(name)?.replace(/\.$/, '') ?? `Sandbox "${name}" is not running`
    throw new Error(`${reason}. Restart the sandbox at the bottom of the sidebar, then go on with the agent.`)
  }

  /** A page that loads after the pushes must still show a sandbox that is starting or has failed to. */
  function getStatus(name: string): Omit<SandboxStatusEvent, 'sandboxName'> | null {
    const status = registry.getStatus(name)
    if (status) return { status, holderPid: registry.get(name)?.holderProcess.pid }
    if (registry.isOpening(name)) return { status: 'starting' }
    return failures.has(name) ? { status: 'degraded', lastError: failures.get(name) } : null
  }

  function dropReferences(name: string): void {
    for (const [, hold] of holdsOn(name)) hold.isCounted = false
  }

  function announce({ sandboxName, holderProcess, openCodeServer }: SandboxHandle): void {
    const status = registry.getStatus(sandboxName) ?? 'stopped'
    push({ sandboxName, status, holderPid: holderProcess.pid, restPort: openCodeServer?.port })
  }

  function fail(sandboxName: string, message: string, error: unknown): void {
    logger.error('sandbox', 'window-lifecycle', message, error)
    const lastError = errorMessageOf(error)
    failures.set(sandboxName, lastError)
    push({ sandboxName, status: 'degraded', lastError })
  }

  return { acquireForWindow, releaseForWindow, reconcile, stop, restart, readyHandle, getStatus }
}

/** Undefined for a project that does not use a sandbox, or whose settings for it are incomplete. */
export function openParamsOf(project: RepositoryRow): SandboxOpenParams | undefined {
  const { runtime_target, sandbox_name: sandboxName, sandbox_data_directory: dataDirectory } = project
  if (runtime_target !== RuntimeTarget.DOCKER_SANDBOX || !sandboxName || !dataDirectory) return undefined
  return { sandboxName, dataDirectory, repoPath: project.directory_path }
}
