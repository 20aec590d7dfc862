import type { LiveSession, RunReference } from '@shared/agent-sessions'
import type { AgentTab } from '@ui/project'
import { adoptSession } from '../conversation'
import { finishHandOver } from '../events'
import { relaunchCommands, runLaunch } from '../launch'
import { findTab, isPersistentTab, patchTab } from '../tabs'
import { resumeOnActivation } from './resume-on-activation'
import { resumeWorker } from './resume-on-start'

export function fieldsOfSession({ runId, runtime, sessionId }: LiveSession): Partial<AgentTab> {
  return { runId, spawnRuntime: runtime, ...(sessionId && { sessionId }) }
}

/** Takes over a start that was under way when the page loaded. The tab counts as launching until the start is over. */
export async function followStart({ tabId, runId }: RunReference): Promise<void> {
  let hasFailed = false
  async function adoptStarted(signal: AbortSignal) {
    signal.addEventListener('abort', () => WindowBridge.sdk.kill(tabId, runId))
    // Fails when the connection breaks. The page attaches again once it is back.
    const session = await WindowBridge.sdk.attachStarted(tabId).catch(() => undefined)
    signal.throwIfAborted()
    hasFailed = session === null
    if (!session) return
    adoptSession(session)
    patchTab(tabId, { ...fieldsOfSession(session), session: { sdk: true }, isCompleted: false })
  }
  await runLaunch(tabId, adoptStarted, runId)
  void finishHandOver(tabId)
  const tab = findTab(tabId)
  if (!hasFailed || !tab) return
  // The page that had asked for the start would have shown the failure. The next try does.
  if (isPersistentTab(tab)) return resumeWorker(tab)
  relaunchCommands([tab])
  await resumeOnActivation(tab)
}
