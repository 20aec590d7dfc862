import { attachmentsToContentBlocks, type ChatAttachment } from '@shared/chat-attachments'
import { errorMessageOf } from '@shared/error-message'
import { toMessageWithImages } from '@shared/terminals'
import {
  appendMessage,
  createIvraMessage,
  createUserMessage,
  endTurn,
  getConversation,
  setLoading,
} from '../conversation'
import { isTerminalAgentAtWork } from './follow-terminals'

const CTRL_C = '\x03'
/** Claude Code exits when it gets Ctrl+C twice within 0.8 s at its prompt, and its status is known a little late. */
const STOP_PAUSE_MS = 1200
const justStopped = new Set<string>()

/** Types the user's message into the tab's Claude Code. Pasted texts follow the typed one. */
export function sendToTerminalAgent(tabId: string, text: string, attachments: ChatAttachment[] = []): void {
  appendMessage(tabId, createUserMessage(text, attachments))
  // Many slash commands start no turn.
  if (!text.startsWith('/')) setLoading(tabId, true)
  const message = toMessageWithImages(attachmentsToContentBlocks(attachments, text))
  WindowBridge.terminal.writeMessage(tabId, message).catch((error) => {
    setLoading(tabId, false)
    appendMessage(tabId, createIvraMessage(`The message was not sent: ${errorMessageOf(error)}`, 'error'))
  })
}

/** Does nothing when no turn runs, however often the user presses the key. */
export function stopTerminalAgent(tabId: string): void {
  const isAtWork = isTerminalAgentAtWork(tabId) || getConversation(tabId).isLoading
  if (!isAtWork || justStopped.has(tabId)) return
  justStopped.add(tabId)
  setTimeout(() => justStopped.delete(tabId), STOP_PAUSE_MS)
  WindowBridge.terminal.write(tabId, CTRL_C)
  endTurn(tabId, 'stopped')
}
