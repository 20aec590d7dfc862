import type { AttachedProject, LiveSession, LiveTerminal } from '@shared/agent-sessions'
import type { Prompts } from '../prompts/prompts'
import { type SessionEvents, toReplayBatch } from './session-events'
import type { Sessions } from './sessions'

interface AttachNeeds {
  sessions: Sessions
  prompts: Prompts
  events: SessionEvents
}

/**
 * Collects the sessions, terminals and prompts of these tabs, for a page that has missed events. A session that is still
 * starting is only named, since its start can take a minute.
 */
export async function attach(
  needs: AttachNeeds,
  tabIds: string[],
  attachingTerminals: Promise<() => LiveTerminal[]>,
): Promise<AttachedProject> {
  const { sessions, prompts } = needs
  const readTerminals = await attachingTerminals
  const settled = tabIds.filter((tabId) => !sessions.findStarting(tabId))
  const readers = await Promise.all(settled.map((tabId) => loadSession(needs, tabId)))

  // No `await` from here on, so that every event is either in the answer or pushed after it.
  return {
    sessions: readers.flatMap((read) => read() ?? []),
    starting: tabIds.flatMap((tabId) => {
      const run = sessions.findStarting(tabId)
      return run ? { tabId, runId: run.runId } : []
    }),
    terminals: readTerminals(),
    approvals: tabIds.flatMap(prompts.openApprovalsOf),
    questions: tabIds.flatMap((tabId) => prompts.shownQuestionOf(tabId) ?? []),
  }
}

/** Waits until the tab's start is over. Null when it has failed or was stopped. */
export async function attachStarted(needs: AttachNeeds, tabId: string): Promise<LiveSession | null> {
  const read = await loadSession(needs, tabId)
  return needs.sessions.findStarting(tabId) ? attachStarted(needs, tabId) : (read() ?? null)
}

/** Reads the conversation of a tab's session. The returned function adds what has happened until it is called. */
async function loadSession({ sessions, events }: AttachNeeds, tabId: string): Promise<() => LiveSession | undefined> {
  const loadedSession = await sessions.whenSettled(tabId)
  const readReplay = await loadedSession?.loadReplay()
  return () => {
    const record = sessions.find(tabId)
    if (!record || sessions.findStarting(tabId)) return undefined
    events.flush(tabId)
    const { runId, runtime, session } = record
    const replay = toReplayBatch(tabId, (session === loadedSession && readReplay?.()) || [])
    const { sessionId, isTurnRunning = false, failures = [], isPlanMode, backgroundTasks } = session ?? {}
    return { tabId, runId, runtime, sessionId, isTurnRunning, replay, failures, isPlanMode, backgroundTasks }
  }
}
