import { type ChatAttachment, pastedTextToAttachment } from '@shared/chat-attachments'
import { UNATTENDED_PROMPTS } from '@shared/unattended-prompts'
import {
  type ChatContentBlock,
  type ChatImage,
  type ChatMessage,
  type ChatToolCall,
  createMessageId,
} from '../chat-message'
import { isMentionedFile } from '../message-content'
import type { ToolResult } from '../message-list'
import { blocksOf, type SdkBlock, type SdkMessage, SYNTHETIC_MODEL } from './sdk-message'

export function convertAssistantMessage(record: SdkMessage): ChatMessage {
  const blocks = blocksOf(record.message?.content)
  const contentBlocks: ChatContentBlock[] = []
  const toolCalls: ChatToolCall[] = []
  const isByModel = record.message?.model !== SYNTHETIC_MODEL
  for (const { type, text, thinking, id = '', name = '', input } of blocks) {
    if (type === 'text' && text) contentBlocks.push({ type, text: isByModel ? text : keepLineBreaks(text) })
    if (type === 'thinking' && thinking) contentBlocks.push({ type, thinking })
    if (type === 'tool_use') {
      contentBlocks.push({ type, toolCallId: id })
      toolCalls.push({ id, name, input: input ?? {}, status: 'in-progress' })
    }
  }
  return {
    id: record.uuid ?? createMessageId('assistant'),
    role: 'assistant',
    content: textOf(blocks),
    ...(contentBlocks.length > 0 && { contentBlocks }),
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(isByModel && record.message?.model && { model: record.message.model }),
    ...(record.message?.id && { responseId: record.message.id }),
    ...(record.parent_tool_use_id && { parentToolUseId: record.parent_tool_use_id }),
    ...(record.aborted && { wasStopped: true }),
  }
}

/** As Markdown, the lines of a command's output such as that of /cost would run together. */
function keepLineBreaks(text: string): string {
  return text.replace(/(?<=[^\s|]) *\n(?= *\w)/g, '  \n')
}

/** The tool results in a user record. An image outside a result belongs to no particular call. */
export function toolResultsOf(record: SdkMessage): ToolResult[] {
  return blocksOf(record.message?.content).flatMap((block): ToolResult[] => {
    if (block.type === 'image') return [{ text: '', images: imagesOf([block]) }]
    if (block.type !== 'tool_result') return []
    const { tool_use_id: toolUseId, content, is_error: isError } = block
    const text = typeof content === 'string' ? content : textOf(blocksOf(content))
    return [{ toolUseId, text, images: imagesOf(blocksOf(content)), isError }]
  })
}

/** Stored as if the user had typed them: Claude Code's notes to the model, and what Ivra sends to start a command. */
const INTERNAL_PROMPT =
  /^(<task-notification>|<local-command-std|<bash-std|\[Request interrupted by user|\[Your previous response had no visible output|\[(route|instructions):)/
/** Claude Code in a terminal puts these around a long pasted text. */
const PASTE_TAGS = /\n*<pasted_content id="\w+">\n|\n<\/pasted_content[^>]*>\n*/g
/** The one route whose message is the user's own text. */
const TYPED_ROUTE = /^\[route:other\] ?/

/** Undefined for a user record that is not something the user sent. */
export function replayPromptToChatMessage({ message, uuid }: SdkMessage): ChatMessage | undefined {
  const blocks =
    typeof message?.content === 'string' ? [{ type: 'text', text: message.content }] : blocksOf(message?.content)
  if (blocks.length === 0 || blocks.some(({ type }) => type !== 'text' && type !== 'image')) return undefined
  const texts = blocks.flatMap((block) => textOf([block]).replace(PASTE_TAGS, '').replace(TYPED_ROUTE, '') || [])
  if (INTERNAL_PROMPT.test(texts[0] ?? '')) return undefined
  if (texts.length === 1 && UNATTENDED_PROMPTS.includes(texts[0] ?? '')) return undefined

  const pictures = imagesOf(blocks).map(
    ({ data, mimeType }): ChatAttachment => ({
      type: 'image',
      mimeType,
      base64Data: data,
      name: 'replay-attachment',
      previewUrl: `data:${mimeType};base64,${data}`,
    }),
  )
  // Without attachments, a typed text is sent as plain text.
  const isAttachment = typeof message?.content !== 'string' && blocks.length === 1
  const { text, pasted } = separateTypedText(texts, isAttachment)
  const attachments = [...pictures, ...pasted]
  if (!text && attachments.length === 0) return undefined
  return {
    id: uuid ?? createMessageId('replay-user'),
    role: 'user',
    content: commandOf(text) ?? text,
    ...(attachments.length > 0 && { attachments }),
  }
}

/** Nobody types more. */
const LONGEST_TYPED = 5000

/** Undoes `buildMessageContent`. Of several long texts, a typed one cannot be told from those that were pasted. */
function separateTypedText(texts: string[], isAttachment: boolean): { text: string; pasted: ChatAttachment[] } {
  const own = texts.filter((text) => !isMentionedFile(text, texts))
  const short = own.filter((text) => !pastedTextToAttachment(text))
  const typed = short.length > 0 || isAttachment ? short : own.filter(({ length }) => length <= LONGEST_TYPED)
  const pasted = own.filter((text) => !typed.includes(text))
  return { text: typed.join('\n\n'), pasted: pasted.flatMap((text) => pastedTextToAttachment(text) ?? []) }
}

/** A transcript holds a slash command, and a shell command typed after "!", as a set of tags. */
function commandOf(text: string): string | undefined {
  const tag = (name: string) => new RegExp(`<${name}>(.*?)</${name}>`, 's').exec(text)?.[1] ?? ''
  if (text.startsWith('<bash-input>')) return `!${tag('bash-input')}`
  if (!text.startsWith('<command-')) return undefined
  return `${tag('command-name')} ${tag('command-args')}`.trim() || undefined
}

function textOf(blocks: SdkBlock[]): string {
  return blocks.map(({ type, text }) => (type === 'text' && text) || '').join('')
}

function imagesOf(blocks: SdkBlock[]): ChatImage[] {
  return blocks.flatMap((block) => {
    const data = block.source?.data ?? block.data
    const mimeType = block.source?.media_type ?? block.mimeType
    return block.type === 'image' && typeof data === 'string' && typeof mimeType === 'string' ? { data, mimeType } : []
  })
}
