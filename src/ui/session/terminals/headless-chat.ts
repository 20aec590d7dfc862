import { attachmentsToContentBlocks, type ChatAttachment } from '@shared/chat-attachments'
import { errorMessageOf } from '@shared/error-message'
import { toMessageWithImages } from '@shared/terminals'
import { appendMessage, createIvraMessage, createUserMessage, endTurn, setLoading } from '../conversation'

const CTRL_C = '\x03'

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

export function stopTerminalAgent(tabId: string): void {
  WindowBridge.terminal.write(tabId, CTRL_C)
  endTurn(tabId, 'stopped')
}
