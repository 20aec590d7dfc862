import { clearStatus, findTab, patchTab, statusText } from '../tabs'
import { createIvraMessage } from './chat-message'
import { breakOffStream } from './claude/stream-accumulator'
import {
  appendMessage,
  getConversation,
  patchConversation,
  patchSessionState,
  type SdkSessionState,
} from './conversations-store'
import { closePendingMessages, type TurnOutcome } from './message-list'
import { flushOpenCodeStream } from './opencode/opencode-stream'
import { useTabViewStore } from './stores/tab-view-store'
import { useWarmingUpStore } from './stores/warming-up-store'

export const WAITS_FOR_LIMIT = 'Waiting for the usage limit to reset'

export function beginTurn(tabId: string, state: SdkSessionState): void {
  clearFailureMark(tabId)
  patchSessionState(tabId, { awaitsSandbox: undefined, hasMissedQuestion: undefined, ...state })
  patchConversation(tabId, { isLoading: true, isTurnRunning: true })
  useWarmingUpStore.getState().startWarmingUp(tabId)
}

/** The agent keeps its issue and does nothing until the user writes, so its card and row must ask for the user. */
export function markFailedTurn(tabId: string, message = 'Stopped by an error', updatedAt?: string): void {
  patchSessionState(tabId, { canRetry: true })
  const lastStatusUpdate = statusText({ message, reason: 'turn_failed', updatedAt })
  patchTab(tabId, { notificationState: 'turn_failed', lastStatusUpdate })
}

/** The agent or Ivra has ended in the middle of a turn, and the conversation was taken up again since. */
export function markCutOffTurn(tabId: string): void {
  endTurn(tabId, 'stopped')
  const text = 'The agent was interrupted before it had finished. Send a message to go on.'
  appendMessage(tabId, createIvraMessage(text, 'warn'))
  markCutOff(tabId)
}

export const markCutOff = (tabId: string) => markFailedTurn(tabId, 'Interrupted', getConversation(tabId).restingSince)

export function clearFailureMark(tabId: string): void {
  if (getConversation(tabId).sessionState.canRetry) patchSessionState(tabId, { canRetry: false })
  if (findTab(tabId)?.notificationState === 'turn_failed') patchTab(tabId, { notificationState: undefined })
  clearStatus(tabId, 'turn_failed')
}

/** Leaves nothing in the chat that looks busy. */
export function endTurn(tabId: string, outcome: TurnOutcome): void {
  breakOffStream(tabId)
  flushOpenCodeStream(tabId)
  useWarmingUpStore.getState().clearWarmingUp(tabId)
  // The agent may have failed, or ended its turn without writing the pull request's description.
  useTabViewStore.getState().setPrWriting(tabId, false)
  const { messages, sessionState } = getConversation(tabId)
  patchConversation(tabId, {
    messages: closePendingMessages(messages, outcome),
    isLoading: false,
    isTurnRunning: false,
  })
  if (sessionState.apiRetry || sessionState.compacting) patchSessionState(tabId, { apiRetry: null, compacting: false })
}
