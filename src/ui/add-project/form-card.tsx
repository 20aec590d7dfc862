import { Button, Text, Title } from '@mantine/core'
import { Banner, SetupCard } from '@ui/shell'
import type { ReactNode } from 'react'
import styles from './add-project.module.css'
import { explainFailure } from './explain-failure'

interface Props {
  title: string
  text?: ReactNode
  /** The error of the last attempt. */
  problem?: string
  onBack?: () => void
  backLabel?: string
  /** The submit button. */
  action?: { label: string; disabled?: boolean; busy?: boolean; run: () => void }
  children?: ReactNode
}

export function FormCard({ title, text, problem, onBack, backLabel = '← Back', action, children }: Props) {
  const Frame = action ? 'form' : 'div'
  return (
    <SetupCard>
      <Frame
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault()
          if (action && !action.disabled && !action.busy) action.run()
        }}
      >
        <div>
          <Title order={1}>{title}</Title>
          {text && (
            <Text c="dimmed" mt={4}>
              {text}
            </Text>
          )}
        </div>
        {problem && <Problem message={problem} />}
        {children}
        <footer>
          {onBack && (
            // Keyed, so that "Back" does not inherit the focus from "Cancel".
            <Button key={backLabel} variant="subtle" color="gray" ml={-12} onClick={onBack}>
              {backLabel}
            </Button>
          )}
          {action && (
            <Button type="submit" size="md" disabled={action.disabled} loading={action.busy}>
              {action.label}
            </Button>
          )}
        </footer>
      </Frame>
    </SetupCard>
  )
}

/** Shows an error. A known one gets a plain explanation, with the original message below it. */
export function Problem({ message }: { message: string }) {
  const explanation = explainFailure(message)
  return (
    <Banner tone="danger" className={styles.problem}>
      {explanation ?? message}
      {explanation && <code>{message}</code>}
    </Banner>
  )
}
