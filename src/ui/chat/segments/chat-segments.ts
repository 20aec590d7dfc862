import { isArtifactTool } from '@shared/tool-names'
import type { ChatMessage, ChatToolCall } from '@ui/session/conversation'
import { isEditTool } from '../tools/tool-names'

/** A unit that the chat draws. Its key stays the same while its message changes. */
export type ChatSegment = { key: string; bySubAgent?: boolean; model?: string } & (
  | { kind: 'user' | 'system' | 'ivra'; msg: ChatMessage }
  | { kind: 'compact-boundary'; trigger: string; preTokens: number }
  | { kind: 'learning'; command: string; wasStopped: boolean }
  | { kind: 'text'; text: string; isStreaming: boolean; isLastText: boolean }
  | { kind: 'thinking'; thinking: string; isActive: boolean; wasStopped: boolean }
  | { kind: 'tool-group'; toolCalls: ChatToolCall[] }
  | { kind: 'artifact-indicator'; title?: string; isStreaming: boolean }
  | { kind: 'image'; data: string; mimeType: string }
  | { kind: 'plain-assistant'; content: string; isStreaming: boolean }
)

const segmentCache = new WeakMap<ChatMessage, ChatSegment[]>()

/** Only messages that changed are cut again. Consecutive tool calls become one group, also across messages. */
export function buildChatSegments(messages: readonly ChatMessage[]): ChatSegment[] {
  const segments: ChatSegment[] = []
  for (const message of messages) {
    let own = segmentCache.get(message)
    if (!own) {
      own = messageToSegments(message)
      if (message.parentToolUseId) for (const segment of own) segment.bySubAgent = true
      for (const segment of own) segment.model = message.model
      segmentCache.set(message, own)
    }
    for (const segment of own) appendSegment(segments, segment)
  }
  return segments
}

/** Joined tool groups are new objects at every build, so identity alone would redraw them at every frame. */
export function isSameSegment(a: ChatSegment, b: ChatSegment): boolean {
  if (a === b) return true
  if (a.kind !== 'tool-group' || b.kind !== 'tool-group') return false
  return a.toolCalls.length === b.toolCalls.length && a.toolCalls.every((call, index) => call === b.toolCalls[index])
}

const SENDERS: Partial<Record<ChatSegment['kind'], ChatMessage['role']>> = {
  user: 'user',
  system: 'system',
  ivra: 'ivra',
  text: 'assistant',
  thinking: 'assistant',
  image: 'assistant',
  'plain-assistant': 'assistant',
}

export function showsSender(segment: ChatSegment, previous: ChatSegment | undefined): boolean {
  const sender = SENDERS[segment.kind]
  if (sender === undefined) return false
  return !previous || sender !== SENDERS[previous.kind] || segment.bySubAgent !== previous.bySubAgent
}

/** Changes the list, never a segment: those are cached. */
function appendSegment(segments: ChatSegment[], segment: ChatSegment) {
  const last = segments.at(-1)
  // The call that started a sub-agent would be hidden behind those of the sub-agent.
  const isBySame = last?.bySubAgent === segment.bySubAgent
  if (last && isBySame && canShareGroup(last) && canShareGroup(segment)) {
    segments[segments.length - 1] = { ...last, toolCalls: last.toolCalls.concat(segment.toolCalls) }
  } else {
    segments.push(segment)
  }
}

type ToolGroup = Extract<ChatSegment, { kind: 'tool-group' }>
const editGroups = new WeakSet<ChatSegment>()

/** An edit has a preview of its own, so it always stands alone. */
function canShareGroup(segment: ChatSegment): segment is ToolGroup {
  return segment.kind === 'tool-group' && !editGroups.has(segment)
}

/** Each tool call is a group of one here. */
function messageToSegments(msg: ChatMessage): ChatSegment[] {
  const key = msg.id
  if (msg.role === 'user' || msg.role === 'ivra') return [{ kind: msg.role, key, msg }]
  if (msg.role === 'system') return [systemSegment(msg)]
  if (msg.contentBlocks?.length) return blockSegments(msg)
  return msg.content ? [{ kind: 'plain-assistant', key, content: msg.content, isStreaming: !!msg.isStreaming }] : []
}

function systemSegment(msg: ChatMessage): ChatSegment {
  const { id: key, compactBoundary, isLearning, learningCommand, wasStopped = false } = msg
  if (compactBoundary) return { kind: 'compact-boundary', key, ...compactBoundary }
  if (isLearning || (wasStopped && learningCommand)) {
    return { kind: 'learning', key, command: learningCommand ?? '', wasStopped }
  }
  return { kind: 'system', key, msg }
}

function blockSegments(message: ChatMessage): ChatSegment[] {
  // Drawn anew, a finished answer would lose the text that the user has selected in it.
  const { id, streamId = id, contentBlocks: blocks = [], toolCalls, isStreaming = false, wasStopped = false } = message
  const lastText = blocks.findLastIndex(({ type }) => type === 'text')
  return blocks.flatMap((block, index): ChatSegment | [] => {
    const key = `${streamId}-${block.type}-${index}`
    switch (block.type) {
      case 'text': {
        const isLastText = index === lastText
        const streams = isStreaming && isLastText
        return streams || block.text.trim()
          ? { kind: 'text', key, text: block.text, isStreaming: streams, isLastText }
          : []
      }
      case 'thinking': {
        const isActive = isStreaming && index === blocks.length - 1
        return { kind: 'thinking', key, thinking: block.thinking, isActive, wasStopped }
      }
      case 'tool_use': {
        const call = toolCalls?.find((candidate) => candidate.id === block.toolCallId)
        return call ? toolSegment(call) : []
      }
      case 'image':
        return { kind: 'image', key, data: block.data, mimeType: block.mimeType }
      default:
        return []
    }
  })
}

function toolSegment(call: ChatToolCall): ChatSegment {
  const { id, name, input, status } = call
  if (isArtifactTool(name) && status !== 'error') {
    const title = typeof input.title === 'string' ? input.title : undefined
    return { kind: 'artifact-indicator', key: `artifact-${id}`, title, isStreaming: status === 'in-progress' }
  }
  const group: ChatSegment = { kind: 'tool-group', key: `tg-${id}`, toolCalls: [call] }
  if (isEditTool(name)) editGroups.add(group)
  return group
}
