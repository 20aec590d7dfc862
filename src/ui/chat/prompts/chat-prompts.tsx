import type { QuestionAnswers, QuestionRequest, ToolApprovalDecision } from '@ui/session/conversation'
import { type ReactNode, useEffect, useRef } from 'react'
import { ChatApprovalWidget, type PendingApproval } from './chat-approval-widget'
import { ChatQuestionWidget } from './chat-question-widget'
import styles from './prompts.module.css'

export interface ChatPromptProps {
  /** The first of the queue. */
  pendingApproval?: PendingApproval
  approvalCount?: number
  /** Receives approvals and denials. */
  onDecide?(decision: ToolApprovalDecision): void
  pendingQuestion?: QuestionRequest
  onAnswer?(answers: QuestionAnswers): void
}

/** What an agent is waiting for. */
export function ChatPrompts({ pendingApproval, approvalCount, onDecide, pendingQuestion, onAnswer }: ChatPromptProps) {
  return (
    <>
      {pendingApproval && onDecide && (
        <PromptCard key={pendingApproval.toolUseID} label="Tool approval">
          <ChatApprovalWidget approval={pendingApproval} queueTotal={approvalCount} onDecide={onDecide} />
        </PromptCard>
      )}
      {pendingQuestion && onAnswer && (
        <PromptCard label="Question">
          <ChatQuestionWidget request={pendingQuestion} onAnswer={onAnswer} />
        </PromptCard>
      )}
    </>
  )
}

/**
 * Takes the focus that the disabled composer has lost, so that Tab leads to the choices. The card takes it and not a
 * button, because an Enter that was meant for the composer must not approve anything.
 */
function PromptCard({ label, children }: { label: string; children: ReactNode }) {
  const card = useRef<HTMLElement>(null)
  useEffect(() => {
    if (document.activeElement?.matches('body, :disabled')) card.current?.focus({ preventScroll: true })
  }, [])
  return (
    <section ref={card} className={styles.card} aria-label={label} tabIndex={-1}>
      {children}
    </section>
  )
}
