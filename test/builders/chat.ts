/*
 * Builds chat messages and tool calls whose ids differ because both draw on one counter: a first
 * call is `call-1`, and the message around it `message-2`.
 */
import type { ChatContentBlock, ChatMessage, ChatToolCall } from '@ui/session/conversation/chat-message'

let count = 0

export function createToolCall(name: string, input = {}, fields: Partial<ChatToolCall> = {}): ChatToolCall {
  return { id: `call-${++count}`, name, input, status: 'completed', ...fields }
}

/** A text becomes a text block, a tool call a tool-use block. */
export function createAssistantMessage(
  parts: (string | ChatToolCall | ChatContentBlock)[],
  fields: Partial<ChatMessage> = {},
): ChatMessage {
  const contentBlocks = parts.map((part): ChatContentBlock => {
    if (typeof part === 'string') return { type: 'text', text: part }
    return 'type' in part ? part : { type: 'tool_use', toolCallId: part.id }
  })
  // Tool calls are told by their `status`. They are listed here in full, while their blocks hold
  // only the id.
  const toolCalls = parts.filter((part) => typeof part === 'object' && 'status' in part)
  return { id: `message-${++count}`, role: 'assistant', content: '', contentBlocks, toolCalls, ...fields }
}
