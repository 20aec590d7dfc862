import type { MessageDraft } from '../../chat-attachments'
import { command, request } from '../member'

// The id is a tab's for its chat, and a project's for its New Task view.
export const draftMembers = {
  'drafts.read': request<[id: string], MessageDraft>(),
  /** Stores the parts that are given. */
  'drafts.store': command<[id: string, change: Partial<MessageDraft>]>(),
}
