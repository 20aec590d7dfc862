import type { RepositoryRow } from '@main/projects'
import { ContainerShutdownBehavior, RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it, onTestFinished, vi } from 'vitest'
import { SandboxRegistry } from './sandbox-registry'
import type { SandboxHandle, SandboxRuntime } from './sandbox-runtime'
import { createWindowSandboxes } from './window-sandboxes'

const project = (id: string, sandbox_name: string, runtime_target = RuntimeTarget.DOCKER_SANDBOX) =>
  ({ id, sandbox_name, runtime_target, sandbox_data_directory: '/data', directory_path: '/shop' }) as RepositoryRow

/** Windows over a runtime whose opens take a second. */
function openWindows(behavior = ContainerShutdownBehavior.ON_WINDOW_CLOSE) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const did: string[] = []
  const pushed: string[] = []
  const machine = { isHealthy: true, failure: '', killHolder() {} }
  const runtime: SandboxRuntime = {
    async openSandbox(params) {
      did.push(`open ${params.sandboxName}`)
      await new Promise((resolve) => setTimeout(resolve, 1000))
      if (machine.failure) throw new Error(machine.failure)
      const holder = { hasEnded: false, ended: new Promise<void>((resolve) => (machine.killHolder = resolve)) }
      void holder.ended.then(() => (holder.hasEnded = true))
      return { ...params, holderProcess: holder as SandboxHandle['holderProcess'] }
    },
    closeSandbox: async ({ sandboxName }) => void did.push(`close ${sandboxName}`),
    healthProbe: async () => ({ daemon: machine.isHealthy }),
  }
  const push = ({ status, lastError }: { status: string; lastError?: string }) =>
    void pushed.push(lastError ? `${status}: ${lastError}` : status)
  const registry = new SandboxRegistry({ runtime, onStatusChange: push })
  const windows = createWindowSandboxes({ registry, push, shutdownBehaviorOf: () => behavior })
  async function finish(...work: Promise<unknown>[]) {
    await Promise.all([...work, vi.advanceTimersByTimeAsync(5000)])
    return did.splice(0)
  }
  return { windows, registry, machine, pushed, finish }
}

it('shares a sandbox between windows, also across a restart, and closes it with the last one', async () => {
  const { windows, finish } = openWindows()
  const opening = ['a', 'b'].map((id) => windows.acquireForWindow(project(id, 'box')))
  expect(await finish(...opening, windows.acquireForWindow(project('c', 'other', RuntimeTarget.LOCAL)))).toEqual([
    'open box',
  ])
  expect(await finish(windows.restart('box'))).toEqual(['close box', 'open box'])
  expect(await finish(windows.releaseForWindow('a'), windows.releaseForWindow('c'))).toEqual([])
  expect(await finish(windows.releaseForWindow('b'))).toEqual(['close box'])
})

it('releases the sandbox of a window that closes while it is opening', async () => {
  const { windows, finish } = openWindows()
  expect(await finish(windows.acquireForWindow(project('a', 'box')), windows.releaseForWindow('a'))).toEqual([
    'open box',
    'close box',
  ])
  expect(await finish(windows.reconcile(project('a', 'other')))).toEqual([])
})

it('keeps a sandbox with manual shutdown for the next window, until the quit', async () => {
  const { windows, registry, finish } = openWindows(ContainerShutdownBehavior.MANUAL)
  const acquire = () => windows.acquireForWindow(project('a', 'box'))
  expect(await finish(acquire(), windows.releaseForWindow('a'), acquire())).toEqual(['open box'])
  expect(await finish(registry.closeAll())).toEqual(['close box'])
  expect(await finish(windows.restart('box'))).toEqual([])
})

it('ends on the sandbox of the last settings, and lets a starting agent wait for it', async () => {
  const { windows, finish } = openWindows()
  const changes = [
    windows.acquireForWindow(project('a', 'one')),
    ...['two', 'three'].map((name) => windows.reconcile(project('a', name))),
  ]
  const ready = windows.readyHandle('a', 'three')
  expect(await finish(...changes, ready)).toEqual(['open one', 'close one', 'open three'])
})

it("does not let a window whose sandbox was stopped release another window's hold", async () => {
  const { windows, finish } = openWindows()
  await finish(windows.acquireForWindow(project('a', 'box')))
  await finish(windows.stop('box'))
  await finish(windows.acquireForWindow(project('b', 'box')))
  expect(await finish(windows.releaseForWindow('a'))).toEqual([])
})

it('says why a sandbox did not start, and starts it at a restart', async () => {
  const { windows, machine, pushed, finish } = openWindows()
  machine.failure = 'Docker is not running'
  await finish(windows.acquireForWindow(project('a', 'box')))
  expect(windows.getStatus('box')).toEqual({ status: 'degraded', lastError: machine.failure })
  await expect(windows.readyHandle('a', 'box')).rejects.toThrow(
    'Docker is not running. Restart the sandbox at the bottom of the sidebar',
  )

  machine.failure = ''
  await finish(windows.restart('box'))
  expect(pushed).toEqual(['starting', 'degraded: Docker is not running', 'stopping', 'starting', 'running'])
  expect(await finish(windows.releaseForWindow('a'))).toEqual(['close box'])
})

it('reports each change of health once, and replaces a dead holder without stopping the sandbox', async () => {
  const { windows, machine, pushed, finish } = openWindows()
  await finish(windows.acquireForWindow(project('a', 'box')))
  pushed.length = 0
  for (const isHealthy of [true, false, false, true]) {
    machine.isHealthy = isHealthy
    await vi.advanceTimersByTimeAsync(30_000)
  }
  machine.killHolder()
  await finish()
  expect(await finish(windows.readyHandle('a', 'box'), windows.readyHandle('a', 'box'))).toEqual(['open box'])
  expect(pushed).toEqual([
    'degraded: Health probe failed',
    'running',
    'degraded: Holder process exited unexpectedly',
    'running',
  ])
})
