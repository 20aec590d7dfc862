import type { ChatContentBlock, ChatMessage } from '../chat-message'
import type { SdkBlock, StreamEvent } from './sdk-message'

export interface StreamBlock {
  type: 'text' | 'thinking' | 'tool_use'
  /** The text so far; for a tool, the JSON of its input so far. */
  content: string
  toolId?: string
  toolName?: string
}

export interface StreamState {
  /** Of the event that opened the state. It is the streaming message's id. */
  uuid: string
  /** By the events' index. Blocks that already came as finished messages are missing. */
  blocks: ReadonlyMap<number, StreamBlock>
}

export function createStreamState(uuid: string): StreamState {
  return { uuid, blocks: new Map() }
}

/** Returns the same state for an event that adds no content. */
export function reduceStreamEvent(state: StreamState, { type, index, content_block, delta }: StreamEvent): StreamState {
  if (index === undefined || index < 0) return state
  const withBlock = (block?: StreamBlock) =>
    block ? { ...state, blocks: new Map(state.blocks).set(index, block) } : state

  if (type === 'content_block_start') return withBlock(startBlock(content_block))
  const text = delta?.text || delta?.thinking || delta?.partial_json
  if (type !== 'content_block_delta' || !text) return state
  // A page that was reloaded in the middle of a block has missed its start.
  const block = state.blocks.get(index) ?? {
    type: delta.thinking ? 'thinking' : delta.partial_json ? 'tool_use' : 'text',
    content: '',
  }
  return withBlock({ ...block, content: block.content + text })
}

/** Tool calls appear only with the finished message. */
export function assembleStreamingMessage({ uuid, blocks }: StreamState): ChatMessage {
  const contentBlocks = [...blocks.values()].flatMap(({ type, content }): ChatContentBlock[] => {
    if (type === 'text') return [{ type, text: content }]
    return type === 'thinking' ? [{ type, thinking: content }] : []
  })
  return {
    id: uuid,
    role: 'assistant',
    content: contentBlocks.map((block) => (block.type === 'text' ? block.text : '')).join(''),
    ...(contentBlocks.length > 0 && { contentBlocks }),
    isStreaming: true,
  }
}

function startBlock({ type, text = '', thinking = '', id, name }: SdkBlock = {}): StreamBlock | undefined {
  if (type === 'text') return { type, content: text }
  if (type === 'thinking') return { type, content: thinking }
  return type === 'tool_use' ? { type, content: '', toolId: id, toolName: name } : undefined
}
