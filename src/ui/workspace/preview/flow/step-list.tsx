import { Loader } from '@mantine/core'
import { Circle, CircleCheck, CircleDashed, CircleX } from 'lucide-react'
import { FailureReason } from './failure-reason'
import type { PrFlowStep } from './flow-steps'
import styles from './step-list.module.css'

const ICONS = { pending: CircleDashed, done: CircleCheck, skipped: Circle, error: CircleX }

export function StepList({ steps, isRunning }: { steps: PrFlowStep[]; isRunning: boolean }) {
  const running = isRunning ? steps.find(({ status }) => status === 'pending') : undefined
  return (
    <ol className={styles.steps} aria-live="polite">
      {steps.map((step) => {
        const Icon = ICONS[step.status]
        return (
          <li key={step.id} data-status={step === running ? 'running' : step.status}>
            <i>{step === running ? <Loader size={14} /> : <Icon size={15} aria-hidden />}</i>
            <div>
              {step.label}
              {step.reason && <FailureReason text={step.reason} maxHeight={200} />}
            </div>
          </li>
        )
      })}
    </ol>
  )
}
