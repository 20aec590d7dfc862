import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import type { SandboxStatusEvent } from '@shared/sandboxes'
import { ContainerShutdownBehavior } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { SandboxHandle, SandboxOpenParams, SandboxRuntime } from './sandbox-runtime'

interface HolderEntry {
  handle: SandboxHandle
  refCount: number
  status: 'running' | 'degraded'
  probeInFlight: boolean
  probeTimer?: NodeJS.Timeout
}

interface RegistryOptions {
  runtime: SandboxRuntime
  /** Called for changes between "running" and "degraded" only. */
  onStatusChange(change: SandboxStatusEvent): void
}

const PROBE_INTERVAL_MS = 30_000

/** One holder per sandbox name, shared by reference count and probed on a timer. */
export class SandboxRegistry {
  readonly #options: RegistryOptions
  readonly #holders = new Map<string, HolderEntry>()
  readonly #pendingOpens = new Map<string, Promise<HolderEntry>>()
  readonly #pendingCloses = new Set<Promise<void>>()
  /** An `sbx stop` that overlapped the next open would stop the new holder. */
  readonly #inTurn = createTurns()
  readonly #shutdown = new AbortController()

  constructor(options: RegistryOptions) {
    this.#options = options
  }

  get(name: string): SandboxHandle | undefined {
    return this.#holders.get(name)?.handle
  }

  getStatus(name: string): HolderEntry['status'] | undefined {
    return this.#holders.get(name)?.status
  }

  isOpening(name: string): boolean {
    return this.#pendingOpens.has(name)
  }

  /** Resolves when no open or restart of the sandbox is under way; never fails. */
  async whenSettled(name: string): Promise<void> {
    while (this.isOpening(name)) await this.#pendingOpens.get(name)?.catch(() => {})
  }

  async acquire(params: SandboxOpenParams): Promise<SandboxHandle> {
    const name = params.sandboxName
    logger.info('sandbox', 'registry.acquire', `Acquiring sandbox "${name}"`, { holders: [...this.#holders.keys()] })
    const entry = this.#holders.get(name) ?? (await (this.#pendingOpens.get(name) ?? this.#open(params)))
    entry.refCount++
    return entry.handle
  }

  async release(name: string, shutdownBehavior = ContainerShutdownBehavior.ON_WINDOW_CLOSE): Promise<void> {
    await this.whenSettled(name)
    const entry = this.#holders.get(name)
    if (!entry) return
    entry.refCount = Math.max(0, entry.refCount - 1)
    if (entry.refCount === 0 && shutdownBehavior !== ContainerShutdownBehavior.MANUAL) await this.#close(entry)
  }

  /** Closes the sandbox whatever its references. */
  async forceClose(name: string): Promise<void> {
    await this.whenSettled(name)
    const entry = this.#holders.get(name)
    if (entry) await this.#close(entry)
  }

  /** Stops and opens the sandbox, which keeps its references. Undefined when it is not held. */
  async restart(name: string): Promise<SandboxHandle | undefined> {
    await this.whenSettled(name)
    const entry = this.#holders.get(name)
    if (!entry) return undefined
    const { repoPath, dataDirectory } = entry.handle
    const closed = this.#close(entry)
    const [, opened] = await Promise.all([closed, this.#open({ sandboxName: name, repoPath, dataDirectory }, entry)])
    return opened.handle
  }

  /** Replaces a holder that has died, without stopping what still works in the sandbox. Undefined when there is none. */
  async replaceDeadHolder(name: string): Promise<SandboxHandle | undefined> {
    const entry = this.#holders.get(name)
    if (!entry?.handle.holderProcess.hasEnded) return undefined
    this.#forget(entry)
    return (await this.#open(entry.handle, entry)).handle
  }

  /** Changes no status. Undefined when the sandbox is not held. */
  async healthProbe(name: string): Promise<{ daemon: boolean } | undefined> {
    const handle = this.get(name)
    return handle && this.#options.runtime.healthProbe(handle)
  }

  /** For the quit: gives up pending opens, waits for every close and opens nothing afterwards. Never fails. */
  async closeAll(): Promise<void> {
    this.#shutdown.abort(new Error('Ivra is quitting'))
    const names = [...this.#holders.keys(), ...this.#pendingOpens.keys()]
    await Promise.allSettled([...names.map((name) => this.forceClose(name)), ...this.#pendingCloses])
  }

  #open(params: SandboxOpenParams, replaced?: HolderEntry): Promise<HolderEntry> {
    const name = params.sandboxName
    const opening = this.#inTurn(name, async () => {
      try {
        this.#shutdown.signal.throwIfAborted()
        const handle = await this.#options.runtime.openSandbox(params, this.#shutdown.signal)
        return this.#store(handle, replaced?.refCount ?? 0)
      } catch (error) {
        logger.error('sandbox', 'registry.acquire', 'openSandbox() FAILED', error)
        throw error
      } finally {
        this.#pendingOpens.delete(name)
      }
    })
    this.#pendingOpens.set(name, opening)
    return opening
  }

  #store(handle: SandboxHandle, refCount: number): HolderEntry {
    const entry: HolderEntry = { handle, refCount, status: 'running', probeInFlight: false }
    this.#holders.set(handle.sandboxName, entry)
    entry.probeTimer = setInterval(() => void this.#probe(entry), PROBE_INTERVAL_MS).unref()
    // A promise, so that a holder which has died already is noticed too.
    void handle.holderProcess.ended.then(() => {
      if (!this.#isCurrent(entry)) return
      logger.warn('sandbox', 'registry.exitHandler', 'Holder process exited unexpectedly — marking degraded')
      this.#setStatus(entry, 'degraded', 'Holder process exited unexpectedly')
    })
    return entry
  }

  #close(entry: HolderEntry): Promise<void> {
    this.#forget(entry)
    const closing = this.#inTurn(entry.handle.sandboxName, () =>
      this.#options.runtime.closeSandbox(entry.handle).finally(() => this.#pendingCloses.delete(closing)),
    )
    this.#pendingCloses.add(closing)
    return closing
  }

  #forget(entry: HolderEntry): void {
    clearInterval(entry.probeTimer)
    this.#holders.delete(entry.handle.sandboxName)
  }

  async #probe(entry: HolderEntry): Promise<void> {
    if (entry.probeInFlight) return
    entry.probeInFlight = true
    const { daemon } = await this.#options.runtime.healthProbe(entry.handle).catch(() => ({ daemon: false }))
    entry.probeInFlight = false
    if (!this.#isCurrent(entry) || daemon === (entry.status === 'running')) return
    if (daemon) {
      logger.info('sandbox', 'registry.probe', 'Sandbox recovered — degraded → running')
      this.#setStatus(entry, 'running')
    } else {
      logger.warn('sandbox', 'registry.probe', 'Sandbox degraded — running → degraded')
      this.#setStatus(entry, 'degraded', 'Health probe failed')
    }
  }

  #setStatus(entry: HolderEntry, status: HolderEntry['status'], lastError?: string): void {
    entry.status = status
    this.#options.onStatusChange({ sandboxName: entry.handle.sandboxName, status, lastError })
  }

  #isCurrent(entry: HolderEntry): boolean {
    return this.#holders.get(entry.handle.sandboxName) === entry
  }
}
