import type { OpenCodeEvent } from '@shared/agent-sessions'
import type { OpenCodeMessage, OpenCodePart } from '@shared/opencode-records'
import type { SessionEvents } from '../sessions/session-events'
import type { DirectoryClient, PartDelta } from './opencode-client'

export type History = Awaited<ReturnType<DirectoryClient['listMessages']>>
export type OpenCodeFeed = ReturnType<typeof createOpenCodeFeed>

const DELTA_INTERVAL_MS = 32

/** Sends a session's conversation to the windows, in order. Consecutive deltas of a part are sent as one. */
export function createOpenCodeFeed(tabId: string, { broadcastSdkEvent }: Pick<SessionEvents, 'broadcastSdkEvent'>) {
  const userMessages = new Set<string>()
  /** Parts that are being written, with their text so far. The server stores a text only when it is complete. */
  const unfinished = new Map<string, OpenCodePart>()
  /** One list per replay that is being loaded. */
  const recordings = new Set<OpenCodeEvent[]>()
  let waiting: { delta: PartDelta; timer: NodeJS.Timeout } | undefined

  const messageEvent = ({ id, sessionID, role, summary }: OpenCodeMessage): OpenCodeEvent => ({
    type: 'message-updated',
    tabId,
    message: { id, sessionID, role, ...(summary === true && { summary }) },
  })
  const partEvent = (part: OpenCodePart): OpenCodeEvent => ({ type: 'part-updated', tabId, part })
  const eventsOf = (history: History) =>
    history.flatMap(({ info, parts }) => [messageEvent(info), ...parts.map(partEvent)])

  function push(event: OpenCodeEvent): void {
    flush()
    if (event.type === 'message-updated' && event.message.role === 'user') userMessages.add(event.message.id)
    if (event.type === 'message-updated' || event.type === 'part-updated') {
      for (const recording of recordings) recording.push(event)
    }
    broadcastSdkEvent('sdk.onOpenCodeEvent', { tabId, event })
  }

  function flush(): void {
    if (!waiting) return
    const { delta, timer } = waiting
    waiting = undefined
    clearTimeout(timer)
    push({ type: 'part-delta', tabId, ...delta })
  }

  return {
    push,
    flush,
    pushMessage: (message: OpenCodeMessage) => push(messageEvent(message)),

    pushPart(part: OpenCodePart): void {
      if (part.time && !part.time.end && part.text !== undefined) unfinished.set(part.id, { ...part })
      else unfinished.delete(part.id)
      push(partEvent(part))
    },

    pushDelta({ sessionID, messageID, partID, field, delta }: PartDelta): void {
      if (userMessages.has(messageID)) return
      const part = unfinished.get(partID)
      if (part && field === 'text') part.text += delta
      if (waiting?.delta.partID === partID && waiting.delta.field === field) waiting.delta.delta += delta
      else {
        flush()
        waiting = { delta: { sessionID, messageID, partID, field, delta }, timer: setTimeout(flush, DELTA_INTERVAL_MS) }
      }
    },

    /** Loads the stored conversation. The returned function adds what has happened until it is called. */
    async loadReplay(load: () => Promise<History>): Promise<() => OpenCodeEvent[]> {
      const since: OpenCodeEvent[] = []
      recordings.add(since)
      const history = await load()
      // The end of a text may have been missed while the stream was down.
      for (const { id, time } of history.flatMap(({ parts }) => parts)) if (time?.end) unfinished.delete(id)
      return () => {
        flush()
        recordings.delete(since)
        return [...eventsOf(history), ...since, ...[...unfinished.values()].map((part) => partEvent({ ...part }))]
      }
    },
  }
}
