import { Button, Text, Title } from '@mantine/core'
import { Banner, SetupCard } from '@ui/shell'
import type { ReactNode } from 'react'
import styles from './add-project.module.css'
import { explainFailure } from './explain-failure'

interface Props {
  title: string
  text?: ReactNode
  /** What went wrong the last time. */
  problem?: string
  onBack?: () => void
  backLabel?: string
  /** The button that Enter presses too. */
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
            // The key keeps the focus from going over from "Cancel" to "Back".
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

/** In plain words where the failure is a known one, with the original below. */
export function Problem({ message }: { message: string }) {
  const explanation = explainFailure(message)
  return (
    <Banner tone="danger" className={styles.problem}>
      {explanation ?? message}
      {explanation && <code>{message}</code>}
    </Banner>
  )
}
