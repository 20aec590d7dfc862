import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import type { AgentRuntime, ContentBlock } from '@shared/agent-sessions'
import type { Prompts } from '../prompts/prompts'
import type { AgentSession } from './agent-session'
import type { SessionEvents } from './session-events'

/** Everything that the main process holds for one tab's agent. */
interface SessionRecord {
  runtime: AgentRuntime
  worktreePath?: string
  /** Missing while it is being started. */
  session?: AgentSession
  cleanups: Cleanup[]
}

/** What the code that starts a session gets to manage its life. */
export interface SessionScope {
  /** Runs when the session has ended, or its start has failed. */
  onEnd(cleanup: Cleanup): void
  /** For a session that has ended by itself. */
  release(): void
}

/**
 * "kill" ends the agent at once and reports the session as complete. "close" first stops the turn, so that the
 * conversation can be resumed where it was, and reports nothing.
 */
type Ending = 'kill' | 'close'

/** Gets no ending when the session was replaced, has ended by itself or has failed to start. */
export type Cleanup = (ending?: Ending) => unknown

const GRACEFUL_TIMEOUT_MS = 5000

export type Sessions = ReturnType<typeof createSessions>

/** At most one session per tab. A tab's starts and ends run one after another, in the order they were asked for. */
export function createSessions(events: SessionEvents, prompts: Prompts) {
  const records = new Map<string, SessionRecord>()
  const pendingStarts = new Set<{ tabId: string }>()
  const inTurn = createTurns()
  let isShutDown = false

  const isStarting = (tabId: string) => [...pendingStarts].some((start) => start.tabId === tabId)

  /** Replaces the tab's session, without a completion event, by the one that `open` makes. */
  function start(
    tabId: string,
    facts: Pick<SessionRecord, 'runtime' | 'worktreePath'>,
    open: (scope: SessionScope) => Promise<AgentSession>,
  ): Promise<void> {
    const pending = { tabId }
    pendingStarts.add(pending)
    return inTurn(tabId, async () => {
      const record: SessionRecord = { ...facts, cleanups: [] }
      try {
        if (isShutDown) throw new Error('Ivra is quitting')
        await stop(tabId, 'Session replaced')
        records.set(tabId, record)
        record.session = await open({
          onEnd: (cleanup) => void record.cleanups.push(cleanup),
          release: () => forget(tabId, record),
        })
      } catch (error) {
        forget(tabId, record)
        throw error
      } finally {
        pendingStarts.delete(pending)
      }
    })
  }

  function end(tabId: string, ending: Ending, lastStatus?: string): Promise<void> {
    const reason = 'Tab session killed'
    // Before the queue, so that no tool call waits for the user while a slow start finishes.
    if (ending === 'kill') prompts.rejectPendingMcpQuestion(tabId, reason)
    return inTurn(tabId, async () => {
      const session = records.get(tabId)?.session
      if (ending === 'close' && session?.isTurnRunning) await atMost(GRACEFUL_TIMEOUT_MS, session.interrupt())
      await stop(tabId, reason, ending)
      if (ending === 'kill' && session) events.broadcastSdkEvent('sdk.onComplete', { tabId, lastStatus })
    })
  }

  async function stop(tabId: string, reason: string, ending?: Ending): Promise<void> {
    const record = records.get(tabId)
    // Killed first: an agent that hears of a denied approval would ask the model what to do next.
    const killed = record?.session?.kill()
    prompts.withdrawAll(tabId, reason)
    if (killed) await atMost(GRACEFUL_TIMEOUT_MS, killed)
    events.flush(tabId)
    if (record) forget(tabId, record, ending)
  }

  function forget(tabId: string, record: SessionRecord, ending?: Ending): void {
    if (records.get(tabId) === record) records.delete(tabId)
    for (const cleanup of record.cleanups.splice(0)) {
      Promise.resolve()
        .then(() => cleanup(ending))
        .catch((error) => logger.debug('session', 'sdkKill', `Cleanup failed for tab ${tabId}: ${error}`))
    }
  }

  /** Waits for a start that is under way. Without a session the window is told, or it would wait for an answer. */
  function send(tabId: string, message: string | ContentBlock[]): void {
    void inTurn(tabId, async () => {
      const session = records.get(tabId)?.session
      if (session) session.send(message)
      else events.broadcastSdkEvent('sdk.onError', { tabId, error: { message: 'This tab has no running session.' } })
    })
  }

  async function endAll(): Promise<void> {
    isShutDown = true
    const tabIds = new Set([...records.keys(), ...[...pendingStarts].map(({ tabId }) => tabId)])
    await Promise.all([...tabIds].map((tabId) => end(tabId, 'close')))
  }

  return {
    start,
    end,
    endAll,
    send,
    has: (tabId: string) => records.has(tabId) || isStarting(tabId),
    find: (tabId: string): Readonly<SessionRecord> | undefined => records.get(tabId),
    /** The tab's session, once the starts and ends that were asked for before have finished. */
    whenSettled: (tabId: string) => inTurn(tabId, async () => records.get(tabId)?.session),
  }
}

/** Waits until the work has succeeded or failed, or the time is up. */
function atMost(milliseconds: number, work: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, milliseconds)
    const done = () => resolve(clearTimeout(timer))
    work.then(done, done)
  })
}
