/*
 * Asks the user to decide one tool request, and reports the decision with the id of that request.
 * A plan is drawn as Markdown, any other request as a one-paragraph summary, and the raw input can
 * be unfolded below. The widget keeps no record of the decision: it stays as it is until its
 * parent passes another approval or removes it.
 */
import { Button } from '@mantine/core'
import { titleOfToolRequest } from '@shared/tool-names'
import {
  describeGrant,
  describeGrantedAgents,
  type PermissionPrompt,
  summarizeToolRequest,
  type ToolApprovalDecision,
} from '@ui/session/conversation'
import { ChevronRight, CircleX, ShieldAlert } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import { CodeText } from '../markdown/direction-marks'
import { Markdown } from '../markdown/markdown'
import styles from './prompts.module.css'
import { RequestText } from './request-text'

/**
 * The part of a prompt that is drawn here, so a caller need not have a complete one.
 */
export type PendingApproval = Pick<
  PermissionPrompt,
  'toolName' | 'toolUseID' | 'input' | 'warning' | 'rules' | 'sharedRules'
>

interface Props {
  approval: PendingApproval
  /**
   * Counts this approval too. With one, no counter is shown.
   */
  queueTotal?: number
  onDecide(toolUseId: string, decision: ToolApprovalDecision): void
}

/**
 * Each button gets a handler built for its decision. A click made with the keyboard has a detail
 * of 0 and a first mouse click 1, so both decide, while the second click of a pair has 2 and is
 * dropped.
 */
export function ChatApprovalWidget({ approval, queueTotal = 1, onDecide }: Props) {
  const { toolName, toolUseID, input, warning } = approval
  const [showsInput, setShowsInput] = useState(false)
  // The second click of a double click would decide the next approval of the queue, unread.
  const decide = (decision: ToolApprovalDecision) => (event: MouseEvent) =>
    event.detail < 2 && onDecide(toolUseID, decision)
  // Hands the input back unchanged. The two allowing buttons differ in the flag alone.
  const allow = (alwaysAllow: boolean) => decide({ behavior: 'allow', updatedInput: input, alwaysAllow })
  // Empty when the request cannot be allowed for good; the button for that is then left out, and
  // the user can allow it just this once.
  const granted = describeGrant(approval)
  return (
    <div className={styles.approval}>
      <header>
        <ShieldAlert size={15} aria-hidden />
        <strong>{titleOfToolRequest(toolName)}</strong>
        {queueTotal > 1 && <span className={styles.chip}>{`1 of ${queueTotal}`}</span>}
      </header>
      {toolName === 'ExitPlanMode' && typeof input.plan === 'string' ? (
        <div className={styles.plan} tabIndex={-1}>
          <Markdown>{input.plan}</Markdown>
        </div>
      ) : (
        <p className={styles.code} tabIndex={-1}>
          <RequestText>{summarizeToolRequest(toolName, input)}</RequestText>
        </p>
      )}
      {warning && <strong>{warning}</strong>}
      {showsInput && (
        <pre className={styles.code} tabIndex={-1}>
          <CodeText>{JSON.stringify(input, null, 2)}</CodeText>
        </pre>
      )}
      <footer>
        <button
          type="button"
          className={`quiet-button ${styles.disclosure}`}
          aria-expanded={showsInput}
          onClick={() => setShowsInput(!showsInput)}
        >
          <ChevronRight size={12} />
          {showsInput ? 'Hide input' : 'Show input'}
        </button>
        <div className={styles.decisions}>
          <Button
            variant="default"
            leftSection={<CircleX size={13} />}
            onClick={decide({ behavior: 'deny', message: 'User denied' })}
          >
            Deny
          </Button>
          {granted && (
            <Button
              variant="default"
              className={styles.always}
              title={describeGrantedAgents(approval)}
              onClick={allow(true)}
            >
              <span>{`Always allow ${granted}`}</span>
            </Button>
          )}
          <Button onClick={allow(false)}>Allow</Button>
        </div>
      </footer>
    </div>
  )
}
