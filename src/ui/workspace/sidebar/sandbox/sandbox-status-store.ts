import type { SandboxStatus, SandboxStatusEvent } from '@shared/sandboxes'
import { createStore } from '@ui/shell'

interface SandboxState {
  status: SandboxStatus
  lastError?: string
  /** The time at which the sandbox was first seen running, in milliseconds. */
  startedAt?: number
  /** The process that holds the sandbox open. */
  holderPid?: number
}

/** The sandboxes that are not stopped, by name. */
export const useSandboxStatusStore = createStore<{ sandboxes: ReadonlyMap<string, SandboxState> }>(() => ({
  sandboxes: new Map(),
}))

/** Asks for one sandbox's status, and applies the status events of all sandboxes. */
export function followSandboxStatus(sandboxName: string): () => void {
  let isAnswerWanted = true
  // Without an answer, the badge appears with the first event.
  const answer = WindowBridge.sandbox.getStatus(sandboxName).catch(() => null)
  void answer.then((state) => {
    if (state && isAnswerWanted) setState(sandboxName, state)
  })
  const stop = WindowBridge.sandbox.onStatusChanged((event) => {
    // An event is newer than the answer that is still under way.
    if (event.sandboxName === sandboxName) isAnswerWanted = false
    const before = useSandboxStatusStore.getState().sandboxes.get(event.sandboxName)
    setState(event.sandboxName, nextSandboxState(before, event, Date.now()))
  })
  return () => {
    isAnswerWanted = false
    stop()
  }
}

function nextSandboxState(
  before: SandboxState | undefined,
  { status, lastError, holderPid }: SandboxStatusEvent,
  now: number,
): SandboxState | undefined {
  if (status === 'stopped') return undefined
  // A holder process means a fresh start: the old error and uptime no longer apply.
  if (holderPid !== undefined) return { status, holderPid, lastError }
  return {
    ...before,
    status,
    lastError: lastError ?? before?.lastError,
    startedAt: before?.startedAt ?? (status === 'running' ? now : undefined),
  }
}

export function formatUptime(startedAt: number | undefined, now: number): string {
  if (startedAt === undefined) return 'N/A'
  const minutes = Math.floor((now - startedAt) / 60_000)
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

function setState(name: string, state: SandboxState | undefined): void {
  const sandboxes = new Map(useSandboxStatusStore.getState().sandboxes)
  if (state) sandboxes.set(name, state)
  else sandboxes.delete(name)
  useSandboxStatusStore.setState({ sandboxes })
}
