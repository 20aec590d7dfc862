import type { OpenCodeEvent } from '@shared/agent-sessions'
import type { OpenCodeMessage, OpenCodePart } from '@shared/opencode-records'

/** A session's messages as its events have built them. Private to the fold, and changed in place. */
export interface OpenCodeSessionState {
  /** In the order of their first arrival. */
  messages: Map<string, OpenCodeMessage>
  /** By message id, then by part id in the order of their first arrival. */
  parts: Map<string, Map<string, OpenCodePart>>
  /** Parts that were replaced in full since the last flush. Such a copy already holds the deltas of its frame. */
  stalePartIds: Set<string>
  /** Messages that have changed since the last flush. */
  changedIds: Set<string>
}

export function createOpenCodeState(): OpenCodeSessionState {
  return { messages: new Map(), parts: new Map(), stalePartIds: new Set(), changedIds: new Set() }
}

export function reduceOpenCodeEvent(state: OpenCodeSessionState, event: OpenCodeEvent): void {
  const { messages, parts, stalePartIds, changedIds } = state
  if (event.type === 'message-updated') {
    messages.set(event.message.id, event.message)
    changedIds.add(event.message.id)
  } else if (event.type === 'part-updated') {
    const { part } = event
    parts.set(part.messageID, (parts.get(part.messageID) ?? new Map()).set(part.id, part))
    // A text opens with an empty copy, and its first delta follows in the same frame.
    if (part.text) stalePartIds.add(part.id)
    changedIds.add(part.messageID)
  } else if (event.type === 'part-delta') {
    const { messageID, partID, field, delta } = event
    const part = parts.get(messageID)?.get(partID)
    if (!part || !isWritten(part) || field !== 'text' || stalePartIds.has(partID)) return
    parts.get(messageID)?.set(partID, { ...part, text: (part.text ?? '') + delta })
    changedIds.add(messageID)
  }
}

export const isWritten = ({ type }: OpenCodePart) => type === 'text' || type === 'reasoning'
