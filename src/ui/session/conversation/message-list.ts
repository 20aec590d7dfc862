// Pure changes of a chat's message list. Messages that do not change keep their identity.
import { type ChatImage, type ChatMessage, type ChatToolCall, createMessageId, NO_ANSWER } from './chat-message'

export type MessageList = readonly ChatMessage[]

export interface ToolResult {
  toolUseId?: string
  text: string
  images: ChatImage[]
  isError?: boolean
}

/** Replaces the message with the same id, else appends it. */
export function putMessage(messages: MessageList, message: ChatMessage, id = message.id): MessageList {
  const index = messages.findLastIndex((other) => other.id === id)
  return index < 0 ? [...messages, message] : messages.with(index, message)
}

/** Adds a finished message, in place of the streaming message `streamId` when that is listed. */
export function appendAssistantMessage(messages: MessageList, message: ChatMessage, streamId?: string): MessageList {
  // A replay can be ahead of the live messages.
  if (messages.some(({ id }) => id === message.id)) return messages.filter(({ id }) => id !== streamId)

  // Calls of one response run side by side, and so do an agent and its sub-agents.
  const isOver = (other: ChatMessage) =>
    other.parentToolUseId === message.parentToolUseId && !(other.responseId && other.responseId === message.responseId)
  const closed = mapChanged(messages, (other) =>
    isPending(other) && isOver(other) ? close(other, 'completed') : other,
  )
  const last = closed.at(-1)
  if (message.parentToolUseId && last?.isStreaming) return [...closed.slice(0, -1), message, last]
  return putMessage(closed, streamId ? { ...message, streamId } : message, streamId)
}

/** Marks the agent's earlier calls as ended when a new response begins. Those of its sub-agents may still run. */
export function closeOwnToolCalls(messages: MessageList): MessageList {
  return mapChanged(messages, (message) =>
    isPending(message) && !message.isStreaming && !message.parentToolUseId ? close(message, 'completed') : message,
  )
}

/** "failed": like "stopped", but a line of its own says why. */
export type TurnOutcome = 'completed' | 'stopped' | 'failed'

/** Ends what still streams or runs, as at the end of a turn. */
export function closePendingMessages(messages: MessageList, outcome: TurnOutcome): MessageList {
  const status = outcome === 'completed' ? 'completed' : 'stopped'
  // After a stop, the placeholder becomes the line that says so.
  return mapChanged(outcome === 'stopped' ? messages : withoutPlaceholders(messages), (message) => {
    if (message.isLearning) return { ...message, isLearning: false, wasStopped: true }
    return isPending(message) ? close(message, status) : message
  })
}

export function withoutPlaceholders(messages: MessageList): MessageList {
  return messages.some(({ isLearning }) => isLearning) ? messages.filter(({ isLearning }) => !isLearning) : messages
}

/** Hands the results to their calls. Images are also appended as a message with the id `uuid`. */
export function applyToolResults(messages: MessageList, results: ToolResult[], uuid?: string): MessageList {
  const applied = results.reduce(applyToolResult, messages)
  const contentBlocks = results.flatMap(({ images }) => images.map((image) => ({ type: 'image' as const, ...image })))
  if (contentBlocks.length === 0) return applied
  return putMessage(applied, { id: uuid ?? createMessageId('image'), role: 'assistant', content: '', contentBlocks })
}

/** Whether the agent has said or done something since the user's last message, or a line says why not. */
export function isAnswered(messages: MessageList): boolean {
  const asked = messages.findLastIndex(({ role }) => role === 'user')
  return messages.slice(asked + 1).some(({ role, content, contentBlocks = [], isFailure, ivraSeverity = '' }) => {
    if (role !== 'assistant') return isFailure || ['warn', 'error'].includes(ivraSeverity)
    return content.trim() !== '' || contentBlocks.some(({ type }) => type === 'tool_use' || type === 'image')
  })
}

/** For an agent that goes on by itself, for example with a message that was sent before its silent turn had ended. */
export function withoutLastNoAnswer(messages: MessageList): MessageList {
  return messages.at(-1)?.content === NO_ANSWER ? messages.slice(0, -1) : messages
}

/** Without an id, the first running call of the newest message that has one. */
export function findToolCall(messages: MessageList, id?: string): { index: number; call: ChatToolCall } | undefined {
  const matches = (call: ChatToolCall) => (id ? call.id === id : call.status === 'in-progress')
  const index = messages.findLastIndex(({ toolCalls }) => toolCalls?.some(matches))
  const call = messages[index]?.toolCalls?.find(matches)
  return call && { index, call }
}

export function isPending({ isStreaming, toolCalls }: ChatMessage): boolean {
  return Boolean(isStreaming || toolCalls?.some(({ status }) => status === 'in-progress'))
}

function applyToolResult(messages: MessageList, { toolUseId, text, images, isError }: ToolResult): MessageList {
  const imageResult = images.at(-1)
  const found = toolUseId || imageResult ? findToolCall(messages, toolUseId) : undefined
  const message = found && messages[found.index]
  if (!message) return messages
  const { call, index } = found
  const answered: ChatToolCall = {
    ...call,
    ...(toolUseId && text && { result: text }),
    ...(imageResult && { imageResult }),
    ...(isError && { isError }),
    // A background sub-agent's call can fail after the turn that closed it.
    ...(isError && call.status === 'completed' && { status: 'error' }),
  }
  const toolCalls = message.toolCalls?.map((other) => (other === call ? answered : other))
  return messages.with(index, { ...message, toolCalls })
}

function close({ isStreaming, ...message }: ChatMessage, outcome: 'completed' | 'stopped'): ChatMessage {
  const toolCalls = message.toolCalls?.map((call): ChatToolCall => {
    if (call.status !== 'in-progress') return call
    return { ...call, status: outcome === 'completed' && call.isError ? 'error' : outcome }
  })
  return {
    ...message,
    ...(toolCalls && { toolCalls }),
    ...(isStreaming && outcome === 'stopped' && { wasStopped: true }),
  }
}

/** Like `map`, but returns the same list when no message changed. */
function mapChanged(messages: MessageList, change: (message: ChatMessage) => ChatMessage): MessageList {
  const changed = messages.map(change)
  return changed.every((message, index) => message === messages[index]) ? messages : changed
}
