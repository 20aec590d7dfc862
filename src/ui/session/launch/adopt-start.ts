import type { LiveSession, RunReference } from '@shared/agent-sessions'
import { isConnectionLostError } from '@shared/error-message'
import { adoptSession } from '../conversation'
import { patchTab } from '../tabs'
import { runLaunch } from './run-launch'

/**
 * Takes over a start that this page has not asked for. The tab counts as launching until the start is over. Answers
 * whether it has failed.
 */
export async function adoptStart({ tabId, runId }: RunReference): Promise<boolean> {
  let hasFailed = false
  async function adoptStarted(signal: AbortSignal) {
    signal.addEventListener('abort', () => WindowBridge.sdk.kill(tabId, runId))
    const session = await whenStarted(tabId)
    signal.throwIfAborted()
    hasFailed = session === null
    if (!session) return
    adoptSession(session)
    patchTab(tabId, { ...fieldsOfSession(session), session: { sdk: true }, isCompleted: false })
  }
  await runLaunch(tabId, adoptStarted, runId)
  return hasFailed
}

/** Waits until the tab's start is over, through interruptions of the connection. Null when no agent runs. */
export async function whenStarted(tabId: string): Promise<LiveSession | null> {
  for (;;) {
    try {
      return await WindowBridge.sdk.attachStarted(tabId)
    } catch (error) {
      // The next request is sent when the connection is back.
      if (!isConnectionLostError(error)) throw error
    }
  }
}

export function fieldsOfSession({ runId, runtime, sessionId }: LiveSession) {
  return { runId, spawnRuntime: runtime, ...(sessionId && { sessionId }) }
}
