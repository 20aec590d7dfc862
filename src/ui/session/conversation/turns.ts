import { parseStatusUpdate } from '@shared/tab-status'
import { findTab, patchTab, statusText } from '../tabs'
import { breakOffStream } from './claude/stream-accumulator'
import { getConversation, patchConversation, patchSessionState, type SdkSessionState } from './conversations-store'
import { closePendingMessages } from './message-list'
import { flushOpenCodeStream } from './opencode/opencode-stream'
import { useTabViewStore } from './stores/tab-view-store'
import { useWarmingUpStore } from './stores/warming-up-store'

const FAILURE_STATUS = 'Stopped by an error'

export function beginTurn(tabId: string, state: SdkSessionState): void {
  clearFailureMark(tabId)
  patchSessionState(tabId, state)
  patchConversation(tabId, { isLoading: true, isTurnRunning: true })
  useWarmingUpStore.getState().startWarmingUp(tabId)
}

/** The agent keeps its issue and does nothing until the user writes, so its card and row must ask for the user. */
export function markFailedTurn(tabId: string): void {
  patchSessionState(tabId, { canRetry: true })
  patchTab(tabId, { notificationState: 'turn_failed', lastStatusUpdate: statusText({ message: FAILURE_STATUS }) })
}

export function clearFailureMark(tabId: string): void {
  const { notificationState, lastStatusUpdate } = findTab(tabId) ?? {}
  if (getConversation(tabId).sessionState.canRetry) patchSessionState(tabId, { canRetry: false })
  if (notificationState === 'turn_failed') patchTab(tabId, { notificationState: undefined })
  if (parseStatusUpdate(lastStatusUpdate)?.message === FAILURE_STATUS) patchTab(tabId, { lastStatusUpdate: '' })
}

/** Leaves nothing in the chat that looks busy. */
export function endTurn(tabId: string, outcome: 'completed' | 'stopped'): void {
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
