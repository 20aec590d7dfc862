import type { ContentBlock } from './agent-sessions'

/** A picture or a long pasted text that goes to an agent with a message. */
export type ChatAttachment =
  | {
      type: 'image'
      mimeType: string
      /** Standard Base64 without a prefix. */
      base64Data: string
      name: string
      /** An address that the page can display. */
      previewUrl: string
    }
  | { type: 'pasted_text'; text: string; preview: string }

/** A message that the user has typed for an agent and not sent yet. */
export interface MessageDraft {
  text: string
  attachments: ChatAttachment[]
  /** Answers in the user's own words, by the agent's question. */
  answers: Record<string, string>
  /** The launch mode in which the user began to write a task. */
  mode?: string
}

/** What was written before the agent's present task is kept in a draft of its own, with this before the tab's id. */
export const FORMER_DRAFT_PREFIX = 'former-'

const LARGE_TEXT_THRESHOLD = 500
const PREVIEW_LENGTH = 100

/** Undefined for a text that is short enough for the text box. */
export function pastedTextToAttachment(text: string): ChatAttachment | undefined {
  if (text.length < LARGE_TEXT_THRESHOLD) return undefined
  return { type: 'pasted_text', text, preview: `${text.slice(0, PREVIEW_LENGTH)}...` }
}

/** The address of a picture that was pasted into an earlier page is gone. */
export function withDisplayableAddress(attachment: ChatAttachment): ChatAttachment {
  if (attachment.type !== 'image') return attachment
  return { ...attachment, previewUrl: `data:${attachment.mimeType};base64,${attachment.base64Data}` }
}

/** The text comes first, unless it is blank. */
export function attachmentsToContentBlocks(attachments: readonly ChatAttachment[], text?: string): ContentBlock[] {
  const blocks = attachments.map(toContentBlock)
  return text?.trim() ? [{ type: 'text', text }, ...blocks] : blocks
}

function toContentBlock(attachment: ChatAttachment): ContentBlock {
  if (attachment.type === 'pasted_text') return { type: 'text', text: attachment.text }
  return { type: 'image', source: { type: 'base64', media_type: attachment.mimeType, data: attachment.base64Data } }
}
