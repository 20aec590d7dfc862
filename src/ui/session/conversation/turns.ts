import { breakOffStream } from './claude/stream-accumulator'
import { getConversation, patchConversation, patchSessionState, type SdkSessionState } from './conversations-store'
import { closePendingMessages } from './message-list'
import { flushOpenCodeStream } from './opencode/opencode-stream'
import { useWarmingUpStore } from './stores/warming-up-store'

export function beginTurn(tabId: string, state: SdkSessionState): void {
  patchSessionState(tabId, state)
  patchConversation(tabId, { isLoading: true, isTurnRunning: true })
  useWarmingUpStore.getState().startWarmingUp(tabId)
}

/** Leaves nothing in the chat that looks busy. */
export function endTurn(tabId: string, outcome: 'completed' | 'stopped'): void {
  breakOffStream(tabId)
  flushOpenCodeStream(tabId)
  useWarmingUpStore.getState().clearWarmingUp(tabId)
  const { messages, sessionState } = getConversation(tabId)
  patchConversation(tabId, {
    messages: closePendingMessages(messages, outcome),
    isLoading: false,
    isTurnRunning: false,
  })
  if (sessionState.apiRetry || sessionState.compacting) patchSessionState(tabId, { apiRetry: null, compacting: false })
}
