import type { SDKMessage, SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk/core'

/**
 * Keeps the stream events of the blocks that Claude Code is writing, with the deltas of a block joined. A page that loads
 * in the meantime needs them: no other record holds a block before it is complete.
 */
export function foldPartialMessage(
  partial: SDKPartialAssistantMessage[],
  record: SDKMessage,
): SDKPartialAssistantMessage[] {
  if (record.type === 'result') return []
  if ((record.type !== 'assistant' && record.type !== 'stream_event') || record.parent_tool_use_id) return partial
  if (record.type === 'assistant' || record.event.type === 'message_start') return []
  if (record.event.type === 'content_block_start') return [...partial, record]
  if (record.event.type !== 'content_block_delta') return partial

  const last = partial.at(-1)
  const { event } = record
  if (last?.event.type !== 'content_block_delta' || last.event.delta.type !== event.delta.type) {
    return [...partial, record]
  }
  return [...partial.slice(0, -1), { ...last, event: { ...event, delta: joinTexts(last.event.delta, event.delta) } }]
}

/** A delta holds its text under a name that depends on its type. */
function joinTexts<Delta extends object>(first: Delta, next: Delta): Delta {
  const { type, ...texts } = next as Record<string, unknown>
  const joined = Object.entries(texts).map(([name, text]) => {
    const before = (first as Record<string, unknown>)[name]
    return [name, typeof before === 'string' && typeof text === 'string' ? before + text : text]
  })
  return { type, ...Object.fromEntries(joined) }
}
