import type { ChatAttachment } from '@shared/chat-attachments'
import { errorMessageOf } from '@shared/error-message'
import { CONTINUE_PROMPT } from '@shared/unattended-prompts'
import { clearActiveSubtab, findTab } from '../tabs'
import { createFailureMessage, createIvraMessage, createUserMessage, type IvraSeverity } from './chat-message'
import { appendMessage, getConversation, patchSessionState } from './conversations-store'
import { buildMessageContent } from './message-content'
import { withdrawQuestion } from './prompts'
import { type ToolApprovalDecision, usePermissionPromptStore } from './stores/permission-prompt-store'
import { type QuestionAnswers, useStructuredChoiceStore } from './stores/structured-choice-store'
import { beginTurn, endTurn } from './turns'

/** With a `worktreePath`, the files that the text mentions are sent along. */
export function sendSdkMessage(
  tabId: string,
  text: string,
  attachments?: ChatAttachment[],
  worktreePath?: string,
): void {
  appendMessage(tabId, createUserMessage(text, attachments))
  beginTurn(tabId, { lastUserMessage: text, canContinue: false, canRetry: false })
  send(tabId, text, { attachments, worktreePath, isTyped: true })
}

/** Starts the help assistant with the first message. False when it could not start; the chat then says why. */
export async function startHelpChat(tabId: string, text: string, attachments?: ChatAttachment[]): Promise<boolean> {
  appendMessage(tabId, createUserMessage(text, attachments))
  beginTurn(tabId, { lastUserMessage: text })
  try {
    const content = await buildMessageContent(text, attachments)
    const first = typeof content === 'string' ? { initialMessage: content } : { initialContent: content }
    await WindowBridge.sdk.spawn({ tabId, helpMode: true, ...first })
    return true
  } catch (error) {
    endTurn(tabId, 'failed')
    appendMessage(tabId, createFailureMessage('start', `The help assistant could not start: ${errorMessageOf(error)}`))
    return false
  }
}

export function continueSdkSession(tabId: string): void {
  beginTurn(tabId, { canContinue: false })
  send(tabId, CONTINUE_PROMPT)
}

/** Sends the last message again, as plain text. No view offers it yet. */
export function retrySdkSession(tabId: string): void {
  const { lastUserMessage } = getConversation(tabId).sessionState
  if (!lastUserMessage) return
  beginTurn(tabId, { canRetry: false })
  send(tabId, lastUserMessage)
}

export function emitIvraMessage(
  tabId: string,
  text: string,
  severity: IvraSeverity = 'info',
  effect?: 'highlight',
): void {
  appendMessage(tabId, createIvraMessage(text, severity, true, effect))
}

export function approveSdkTool(tabId: string, toolUseId: string, decision: ToolApprovalDecision): void {
  usePermissionPromptStore.getState().decidePrompt(tabId, toolUseId, decision)
}

export function answerSdkQuestion(tabId: string, answers: QuestionAnswers): void {
  useStructuredChoiceStore.getState().submitAnswers(tabId, answers)
}

export function rejectSdkQuestion(tabId: string, reason: string): void {
  const questionId = useStructuredChoiceStore.getState().choices.get(tabId)?.request?.id
  withdrawQuestion(tabId)
  if (questionId) WindowBridge.sdk.rejectQuestion(tabId, questionId, reason)
}

/** Rejects, and leaves the mode as it was, when the agent refuses. */
export async function togglePlanMode(tabId: string): Promise<void> {
  const planMode = !getConversation(tabId).sessionState.planMode
  // Sessions start in "acceptEdits". In "default" the agent would ask before every edit from then on.
  await WindowBridge.sdk.setPermissionMode(tabId, planMode ? 'plan' : 'acceptEdits')
  patchSessionState(tabId, { planMode })
}

interface SendOptions {
  attachments?: ChatAttachment[]
  worktreePath?: string
  isTyped?: boolean
}

/** The latest send of each tab that has not reached the agent yet. */
const lastSends = new Map<string, Promise<void>>()

/** Messages reach the agent in the order typed, even while an earlier one is still reading its mentioned files. */
function send(tabId: string, text: string, { attachments, worktreePath, isTyped }: SendOptions = {}): void {
  clearActiveSubtab()
  // The tab may have its next agent when the files have been read.
  const { runId, spawnRuntime = 'claude' } = findTab(tabId) ?? {}
  const sent: Promise<void> = Promise.all([
    // Claude Code reads mentioned files itself, and would otherwise get them twice.
    buildMessageContent(text, attachments, spawnRuntime === 'claude' ? undefined : worktreePath),
    lastSends.get(tabId),
  ]).then(([content]) => {
    if (lastSends.get(tabId) === sent) lastSends.delete(tabId)
    WindowBridge.sdk.send(tabId, content, runId, isTyped)
  })
  lastSends.set(tabId, sent)
}
