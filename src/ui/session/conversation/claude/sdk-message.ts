/** Claude Code writes the output of its commands as if this model had said it. */
export const SYNTHETIC_MODEL = '<synthetic>'

/** The fields that the chat reads from the Claude Agent SDK's records and from transcript lines. Any may be missing. */
export interface SdkMessage {
  type: string
  subtype?: string
  uuid?: string
  /** Set on the records of a sub-agent. */
  parent_tool_use_id?: string | null

  // "assistant" and "user"
  message?: { id?: string; model?: string; content?: string | SdkBlock[] }
  /** The turn was stopped in the middle of this block. */
  aborted?: boolean
  /** Only in a transcript: the text is a failure of the API, not the model's answer. */
  isApiErrorMessage?: boolean
  /** Only in a replay, on its first record: earlier messages were left out. */
  isCutOff?: boolean
  /** ISO time. A transcript has it, and not every live record. */
  timestamp?: string

  // "stream_event"
  event?: StreamEvent

  // "system"
  session_id?: string
  model?: string
  slash_commands?: string[]
  permissionMode?: string
  status?: string | null
  tasks?: { task_id?: string; task_type?: string; description?: string; ambient?: boolean }[]
  task_id?: string
  task_type?: string
  reason?: string
  summary?: string
  compact_metadata?: { trigger?: string; pre_tokens?: number }
  attempt?: number
  max_retries?: number
  retry_delay_ms?: number
  error?: string

  // "result"
  is_error?: boolean
  result?: string
  errors?: unknown[]
  terminal_reason?: string
  /** Set by the main process: the agent goes on by itself once the usage limit has reset. */
  awaitsLimit?: boolean
}

export interface SdkBlock {
  type?: string
  text?: string
  thinking?: string

  // "tool_use"
  id?: string
  name?: string
  input?: Record<string, unknown>

  // "tool_result"
  tool_use_id?: string
  content?: string | SdkBlock[]
  is_error?: boolean

  // "image", in the form of the Messages API or that of MCP
  source?: { media_type?: string; data?: string }
  data?: string
  mimeType?: string
}

export interface StreamEvent {
  type: string
  index?: number
  content_block?: SdkBlock
  delta?: { text?: string; thinking?: string; partial_json?: string; type?: string }
}

export function blocksOf(content: string | SdkBlock[] | undefined): SdkBlock[] {
  return Array.isArray(content) ? content.filter(Boolean) : []
}

export function toolNamesInSdkMessage({ type, event, message }: SdkMessage): string[] {
  const blocks = type === 'assistant' ? blocksOf(message?.content) : [event?.content_block]
  return blocks.flatMap((block) => (block?.type === 'tool_use' && typeof block.name === 'string' ? block.name : []))
}
