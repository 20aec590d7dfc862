import { type ChatMessage, createApiFailureMessage } from '../chat-message'
import { appendAssistantMessage, applyToolResults, isPending, type MessageList, putMessage } from '../message-list'
import { convertAssistantMessage, replayPromptToChatMessage, toolResultsOf } from './convert-message'
import { blocksOf, type SdkMessage, SYNTHETIC_MODEL } from './sdk-message'

const CUT_OFF: ChatMessage = {
  id: 'cut-off',
  role: 'ivra',
  content: 'The earlier part of this conversation is not shown.',
  showSender: false,
  ivraSeverity: 'info',
}

/** The chat that a transcript's records make. */
export function convertReplayBatch(records: SdkMessage[]): MessageList {
  const start = records[0]?.isCutOff ? [CUT_OFF] : []
  return records.reduce<MessageList>((messages, record) => {
    if (!record.message?.content) return messages
    if (record.isApiErrorMessage) {
      const { id, content } = convertAssistantMessage(record)
      return putMessage(messages, { ...createApiFailureMessage(content), id })
    }
    if (isFiller(record)) return messages
    if (record.type === 'assistant') return appendAssistantMessage(messages, convertAssistantMessage(record))
    if (record.type !== 'user') return messages
    const prompt = replayPromptToChatMessage(record)
    return prompt ? putMessage(messages, prompt) : applyToolResults(messages, toolResultsOf(record), record.uuid)
  }, start)
}

/** Claude Code answers a prompt that was cut off so, to keep the turns in order. */
export function isFiller({ message }: SdkMessage): boolean {
  const [first] = blocksOf(message?.content)
  return message?.model === SYNTHETIC_MODEL && first?.text === 'No response requested.'
}

/**
 * Adds the replayed messages that the chat lacks, each before the next one that it has, else at the end. The chat keeps
 * what no replay holds: older history, the application's own lines and the output of sub-agents.
 */
export function mergeReplay(messages: MessageList, replayed: MessageList): MessageList {
  const positions = new Map(messages.map(({ id }, index) => [id, index]))
  const merged: ChatMessage[] = []
  let missing: ChatMessage[] = []
  let cursor = 0

  /** A typed message has an id of the window's own, so it is recognised by its text. */
  function findTyped(prompt: ChatMessage, later: MessageList): number {
    const nextKnown = later.find(({ id }) => positions.has(id))
    const end = positions.get(nextKnown?.id ?? '') ?? messages.length
    return messages.findIndex((typed, index) => index >= cursor && index < end && isSamePrompt(typed, prompt))
  }

  for (const [index, message] of replayed.entries()) {
    const position =
      positions.get(message.id) ?? (message.role === 'user' ? findTyped(message, replayed.slice(index + 1)) : -1)
    const known = messages[position]
    if (!known) missing.push(message)
    else if (position >= cursor) {
      // The results of a pending message's calls may have been missed.
      merged.push(...messages.slice(cursor, position), ...missing, isPending(known) ? message : known)
      missing = []
      cursor = position + 1
    }
  }
  const all = [...merged, ...messages.slice(cursor), ...missing]
  const shown = all.findIndex(({ role }) => role === 'user' || role === 'assistant')
  // A page that has only reconnected still has the earlier part.
  return all.filter((message, index) => message !== CUT_OFF || index < shown)
}

/** The agent may have got more than was typed, such as mentioned files, and it stores a command's alias resolved. */
function isSamePrompt({ id, role, content }: ChatMessage, prompt: ChatMessage): boolean {
  if (role !== 'user' || !id.startsWith('user-')) return false
  return prompt.content.includes(content) || (content.startsWith('/') && prompt.content.startsWith('/'))
}
