import type { AgentMessage } from '@shared/agent-sessions'
import {
  answerSdkQuestion,
  approveSdkTool,
  createHelpChatId,
  followSessionEvents,
  sendSdkMessage,
  startHelpChat,
  useConversation,
  usePendingApprovals,
  usePendingQuestion,
} from '@ui/session/conversation'
import { createStore } from '@ui/shell'
import { useEffect, useState } from 'react'
import type { ChatViewProps } from '../chat-view'

/** The conversation goes on after these results. */
const RECOVERABLE_RESULTS: unknown[] = ['success', 'error_max_turns', 'error_during_execution']

/** A chat with the help assistant, as `ChatView` takes it. Its first message starts the session. */
export function useStandaloneSdkChat(): ChatViewProps {
  const [{ tabId, useSession, follow, actions }] = useState(createChat)
  useEffect(follow, [follow])

  const { hasSession } = useSession()
  const { messages, isLoading, isTurnRunning, sessionState } = useConversation(tabId, (chat) => chat)
  const approvals = usePendingApprovals(tabId)
  return {
    ...actions,
    tabId,
    messages,
    hasSession,
    isLoading: isLoading || isTurnRunning,
    pendingApproval: approvals[0],
    approvalCount: approvals.length,
    pendingQuestion: usePendingQuestion(tabId),
    canContinue: sessionState.canContinue,
    compacting: sessionState.compacting,
    apiRetry: sessionState.apiRetry,
  }
}

function createChat() {
  const tabId = createHelpChatId()
  const useSession = createStore(() => ({ hasSession: false }))

  const actions = {
    async onSend(text, attachments) {
      if (useSession.getState().hasSession) return sendSdkMessage(tabId, text, attachments)
      useSession.setState({ hasSession: true })
      if (!(await startHelpChat(tabId, text, attachments))) useSession.setState({ hasSession: false })
    },
    onStop: () => WindowBridge.sdk.interrupt(tabId),
    onDecide: (toolUseId, decision) => approveSdkTool(tabId, toolUseId, decision),
    onAnswer: (answers) => answerSdkQuestion(tabId, answers),
    onContinue: () => sendSdkMessage(tabId, 'Continue'),
  } satisfies Partial<ChatViewProps>

  function follow(): () => void {
    const { sdk } = WindowBridge
    const markEnded = (event: { tabId: string }) => {
      if (event.tabId === tabId) useSession.setState({ hasSession: false })
    }
    const stops = [
      followSessionEvents((event) => event.tabId === tabId),
      sdk.onComplete(markEnded),
      sdk.onError((failure) => !failure.interrupted && markEnded(failure)),
      sdk.onMessage((event) => isFatalResult(event.message) && markEnded(event)),
    ]
    return () => {
      for (const stop of stops) stop()
      sdk.kill(tabId)
    }
  }

  return { tabId, useSession, follow, actions }
}

function isFatalResult(message: AgentMessage): boolean {
  const { type, subtype } = message as { type?: string; subtype?: string }
  return type === 'result' && !RECOVERABLE_RESULTS.includes(subtype)
}
