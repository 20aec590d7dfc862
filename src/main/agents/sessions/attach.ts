import type { AttachedProject, LiveSession, LiveTerminal } from '@shared/agent-sessions'
import type { Prompts } from '../prompts/prompts'
import { type SessionEvents, toReplayBatch } from './session-events'
import type { Sessions } from './sessions'

interface AttachNeeds {
  sessions: Sessions
  prompts: Prompts
  events: SessionEvents
}

/** Collects the sessions, terminals and prompts of these tabs, for a page that has missed events. */
export async function attach(
  { sessions, prompts, events }: AttachNeeds,
  tabIds: string[],
  attachingTerminals: Promise<() => LiveTerminal[]>,
): Promise<AttachedProject> {
  const readTerminals = await attachingTerminals
  const loaded = await Promise.all(
    tabIds.map(async (tabId) => {
      const session = await sessions.whenSettled(tabId)
      return { tabId, session, readReplay: await session?.loadReplay() }
    }),
  )

  // No `await` from here on, so that every event is either in the answer or pushed after it.
  const live = loaded.flatMap(({ tabId, session: loadedSession, readReplay }): LiveSession[] => {
    const record = sessions.find(tabId)
    if (!record) return []
    events.flush(tabId)
    const { runId, runtime, session } = record
    const replay = toReplayBatch(tabId, (session === loadedSession && readReplay?.()) || [])
    const { sessionId, isTurnRunning = false, failures = [], backgroundTasks } = session ?? {}
    return [{ tabId, runId, runtime, sessionId, isTurnRunning, replay, failures, backgroundTasks }]
  })
  return {
    sessions: live,
    terminals: readTerminals(),
    approvals: tabIds.flatMap(prompts.openApprovalsOf),
    questions: tabIds.flatMap((tabId) => prompts.shownQuestionOf(tabId) ?? []),
  }
}
