import type { AgentTab } from '@ui/project'
import {
  answerSdkQuestion,
  approveSdkTool,
  rejectSdkQuestion,
  useConversation,
  usePendingApprovals,
  usePendingQuestion,
} from '@ui/session/conversation'
import { useTerminalAgentStatus } from '@ui/session/terminals'
import { Banner, isTypingElsewhere } from '@ui/shell'
import { ChatApprovalWidget } from '../prompts/chat-approval-widget'
import { PtyQuestionDrawer } from './pty-question-drawer'
import styles from './terminal.module.css'
import { TerminalPane } from './terminal-pane'

function takeFocus(card: HTMLElement | null): void {
  if (!isTypingElsewhere()) card?.focus()
}

/** A tab whose agent is shown in its own screen. */
export function TerminalTab({ tab, isActive }: { tab: AgentTab; isActive: boolean }) {
  const question = usePendingQuestion(tab.id)
  // Ivra's own, such as for a merge. The agent program asks about its tools in the terminal.
  const [approval] = usePendingApprovals(tab.id)
  const status = useTerminalAgentStatus(tab.id)
  const warning = useConversation(tab.id, ({ messages, sessionState }) =>
    sessionState.canRetry ? messages.findLast(({ ivraSeverity }) => ivraSeverity === 'warn')?.content : undefined,
  )
  return (
    <div className={styles.frame}>
      {warning && (
        <Banner tone="warning" flush>
          {warning}
        </Banner>
      )}
      <TerminalPane
        tabId={tab.id}
        isVisible={isActive}
        active={isActive && !question && !approval}
        readOnly={tab.isCompleted}
        isStarting={status === 'starting'}
      />
      {question && (
        <PtyQuestionDrawer
          request={question}
          onAnswer={(answers) => answerSdkQuestion(tab.id, answers)}
          onCancel={() => rejectSdkQuestion(tab.id, 'User cancelled')}
        />
      )}
      {approval && (
        <section ref={takeFocus} className={styles.drawer} aria-label="Tool approval" tabIndex={-1}>
          <ChatApprovalWidget
            approval={approval}
            onDecide={(toolUseId, decision) => approveSdkTool(tab.id, toolUseId, decision)}
          />
        </section>
      )}
    </div>
  )
}
