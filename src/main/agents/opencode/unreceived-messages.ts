import type { UnfinishedMessage } from '../start/unfinished-messages'
import type { History } from './opencode-feed'

/** Those that never reached the conversation, because Ivra or the server had ended before. */
export function findUnreceived(messages: UnfinishedMessage[], history: History): UnfinishedMessage[] {
  const received = history.filter(({ info }) => info.role === 'user')
  return messages.filter(({ content, sentAt = 0 }) => {
    const index = received.findIndex(
      ({ info, parts }) => (info.time?.created ?? 0) >= sentAt && textOf(parts) === textOf(content),
    )
    if (index >= 0) received.splice(index, 1)
    return index < 0
  })
}

function textOf(content: string | { type: string; text?: string; synthetic?: boolean }[]): string {
  if (typeof content === 'string') return content
  return content.flatMap(({ type, text, synthetic }) => (type === 'text' && !synthetic ? text : [])).join('')
}
