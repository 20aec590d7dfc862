// OpenCode's parts as chat messages, so that one chat draws every agent.
import type { OpenCodePart } from '@shared/opencode-records'
import { isPatchTool } from '@shared/tool-names'
import { extractPatchEdit } from '@ui/project'
import type { ChatContentBlock, ChatImage, ChatMessage, ChatToolCall } from '../chat-message'
import { replayPromptToChatMessage } from '../claude/convert-message'
import { isWritten } from './opencode-state'

/** First messages of Ivra's own, which nobody typed. */
const STARTUP_PROMPT = /^(begin$|start ivra )/i

/** Undefined when there is nothing to show. */
export function convertUserParts(id: string, parts: OpenCodePart[], isFirst: boolean): ChatMessage | undefined {
  const written = parts.filter(({ type, text, synthetic }) => type === 'text' && !synthetic && text)
  const texts = written.map(({ text = '' }) => text)
  const images = parts.flatMap(imageOf).map((image) => ({ type: 'image', ...image }))
  if (isFirst && images.length === 0 && STARTUP_PROMPT.test(texts.join('\n').trim())) return undefined
  const isPlain = written.length === 1 && images.length === 0 && !written[0]?.metadata?.isContentBlock
  const content = isPlain ? texts[0] : [...texts.map((text) => ({ type: 'text', text })), ...images]
  return replayPromptToChatMessage({ type: 'user', uuid: id, message: { content } })
}

/** `isCurrent`: the agent is at work on this message. In any other, what is unfinished was broken off. */
export function convertAssistantParts(id: string, parts: OpenCodePart[], isCurrent: boolean): ChatMessage | undefined {
  const contentBlocks = parts.flatMap(blocksOf)
  if (contentBlocks.length === 0) return undefined
  const toolCalls = parts.filter(({ type }) => type === 'tool').map((part) => openCodePartToToolCall(part, isCurrent))
  const last = parts.findLast((part) => blocksOf(part).length > 0)
  const isStreaming = isCurrent && last !== undefined && isWritten(last) && !last.time?.end
  const content = parts.map(({ type, text }) => (type === 'text' && text) || '').join('')
  return { id, role: 'assistant', content, contentBlocks, toolCalls, ...(isStreaming && { isStreaming }) }
}

function blocksOf({ type, id, text = '', state }: OpenCodePart): ChatContentBlock[] {
  if (type === 'tool') {
    const images = state?.attachments?.flatMap(imageOf) ?? []
    return [{ type: 'tool_use', toolCallId: id }, ...images.map((image) => ({ type: 'image' as const, ...image }))]
  }
  if (!text.trim()) return []
  if (type === 'reasoning') return [{ type: 'thinking', thinking: text }]
  return type === 'text' ? [{ type, text }] : []
}

function openCodePartToToolCall({ id, tool = '', state }: OpenCodePart, isCurrent: boolean): ChatToolCall {
  const { status, input = {}, output, error, title, time, metadata } = state ?? {}
  const isOver = status === 'completed' || status === 'error'
  const wasStopped = error === 'Tool execution aborted' || metadata?.exit === null
  return {
    id,
    name: tool,
    input: withEditFields(tool, input),
    status: isOver && !wasStopped ? status : isCurrent && !isOver ? 'in-progress' : 'stopped',
    result: error ?? output,
    title,
    durationMs: time?.end === undefined ? undefined : time.end - time.start,
  }
}

/** The previews and the changes view know a file's edit by the field names of Claude Code's tools. */
function withEditFields(tool: string, input: Record<string, unknown>): Record<string, unknown> {
  const patch = isPatchTool(tool) ? extractPatchEdit(input) : undefined
  if (patch) {
    const { filePath: file_path, oldString: old_string, newString: new_string, isWrite } = patch
    const { content: _, ...rest } = input
    return { ...rest, file_path, ...(isWrite ? { content: new_string } : { old_string, new_string }) }
  }
  if (!['read', 'edit', 'write'].includes(tool)) return input
  const toSnakeCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [toSnakeCase(name), value]))
}

function imageOf({ mime: mimeType = '', url = '' }: { mime?: string; url?: string }): ChatImage[] {
  const prefix = `data:${mimeType};base64,`
  return mimeType.startsWith('image/') && url.startsWith(prefix) ? [{ mimeType, data: url.slice(prefix.length) }] : []
}
