import type { UUID } from 'node:crypto'
import type { ContentBlock } from '@shared/agent-sessions'

/** A message of the user with which the agent has not finished. The tab's record keeps it for the next start of Ivra. */
export interface UnfinishedMessage {
  content: string | ContentBlock[]
  /** Names the message in a transcript of Claude Code. */
  uuid?: UUID
  /** Tells messages with the same text apart in a conversation of OpenCode. */
  sentAt?: number
}

export function parseUnfinishedMessages(json: string | null | undefined): UnfinishedMessage[] {
  // Those for Claude Code are stored in the form in which they are sent. Earlier versions of Ivra read no other.
  const stored: (UnfinishedMessage | { uuid: UUID; message: UnfinishedMessage })[] = JSON.parse(json || '[]')
  return stored.map((each) => ('message' in each ? { content: each.message.content, uuid: each.uuid } : each))
}

/** The messages that the user had added to a task that is now begun anew, maybe by another engine. */
export function findAddedMessages(
  stored: UnfinishedMessage[],
  task: UnfinishedMessage['content'] = '',
): Pick<UnfinishedMessage, 'content'>[] {
  const [first, ...added] = stored.map(({ content }) => ({ content }))
  return JSON.stringify(first?.content) === JSON.stringify(task) ? added : []
}
