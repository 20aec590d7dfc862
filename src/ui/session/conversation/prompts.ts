// Approvals and questions: how they enter their stores, and how the tab's attention mark follows them.
import type { SessionQuestion, ToolApproval } from '@shared/agent-sessions'
import { findTab, patchTab, statusText } from '../tabs'
import { patchSessionState } from './conversations-store'
import { usePermissionPromptStore } from './stores/permission-prompt-store'
import { markOfOpenPrompt } from './stores/prompt-mark'
import {
  type AgentQuestion,
  OTHER_LABEL,
  type QuestionAnswers,
  type QuestionRequest,
  useStructuredChoiceStore,
} from './stores/structured-choice-store'

export function receiveApproval(approval: ToolApproval, isQuestion = false): void {
  const { tabId } = approval
  usePermissionPromptStore.getState().setPrompt(nameOfTab(tabId), approval, isQuestion)
  patchTab(tabId, { notificationState: 'permission_prompt' })
}

/** The permission request of an agent in a terminal comes this way too, and is shown as an approval. */
export function receiveQuestion(question: SessionQuestion): void {
  // The agent asks again after a question that has expired.
  patchSessionState(question.tabId, { hasMissedQuestion: undefined })
  if ('request' in question) {
    const { tabId, id, askedAt, request } = question
    receiveApproval({ tabId, toolUseID: id, askedAt, ...request }, true)
    return
  }
  if (!question.questions) return
  const listOf = <T>(value: T[]) => (Array.isArray(value) ? value : [])
  const questions = listOf(question.questions).map((one) => ({ ...one, options: listOf(one.options) }))
  showQuestions({ tabId: question.tabId, id: question.id, askedAt: question.askedAt, questions })
}

/** Asks in the tab's chat on behalf of the window. Resolves with no answers when rejected or withdrawn. */
export function askLocalQuestion(tabId: string, question: AgentQuestion): Promise<QuestionAnswers> {
  return new Promise((resolve) => showQuestions({ tabId, questions: [question], resolve }))
}

export function withdrawQuestion(tabId: string): void {
  useStructuredChoiceStore.getState().clearChoice(tabId)
  const { prompts, clearPrompt } = usePermissionPromptStore.getState()
  const asked = prompts.get(tabId)?.find(({ isQuestion }) => isQuestion)
  if (asked) clearPrompt(tabId, asked.toolUseID)
  clearMark(tabId, 'structured_choice')
  clearMark(tabId, 'permission_prompt')
}

/** For when nobody waits for the tab's approvals and question any more. */
export function withdrawPrompts(tabId: string): void {
  const { prompts, clearPrompt } = usePermissionPromptStore.getState()
  // Its status line says that it awaits the approval.
  if (prompts.has(tabId)) patchTab(tabId, { lastStatusUpdate: '' })
  clearPrompt(tabId)
  withdrawQuestion(tabId)
}

/** Clears a tab's attention mark wherever its prompt is answered: in the chat or in the activity sidebar. */
export function followPromptMarks(): () => void {
  const stopApprovals = usePermissionPromptStore.subscribe(({ prompts }, before) => {
    for (const tabId of before.prompts.keys()) {
      // A decision is announced with a status line of its own.
      if (!prompts.has(tabId) && clearMark(tabId, 'permission_prompt')) patchTab(tabId, { lastStatusUpdate: '' })
    }
  })
  const stopChoices = useStructuredChoiceStore.subscribe(({ choices }, before) => {
    for (const [tabId, { answeredLabel }] of before.choices) {
      const label = choices.get(tabId)?.answeredLabel
      if (!choices.has(tabId)) {
        if (clearMark(tabId, 'structured_choice')) patchTab(tabId, { lastStatusUpdate: '' })
      } else if (answeredLabel === undefined && label !== undefined) {
        patchTab(tabId, { lastStatusUpdate: statusText({ message: label === OTHER_LABEL ? 'Answered' : label }) })
        clearMark(tabId, 'structured_choice')
      }
    }
  })
  return () => {
    stopApprovals()
    stopChoices()
  }
}

function showQuestions(request: QuestionRequest): void {
  useStructuredChoiceStore.getState().setChoice(nameOfTab(request.tabId), request)
  patchTab(request.tabId, { notificationState: 'structured_choice' })
}

/** Returns whether the tab had this mark. A prompt that still waits takes the mark over. */
export function clearMark(tabId: string, mark: 'permission_prompt' | 'structured_choice'): boolean {
  if (findTab(tabId)?.notificationState !== mark) return false
  patchTab(tabId, { notificationState: markOfOpenPrompt(tabId) })
  return true
}

function nameOfTab(tabId: string): string {
  return findTab(tabId)?.name ?? 'Unknown'
}
