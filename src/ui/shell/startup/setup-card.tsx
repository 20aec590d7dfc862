import { Text, Title } from '@mantine/core'
import type { ReactNode } from 'react'
import { AppIcon } from '../app-icon'
import styles from './setup-card.module.css'

interface Props {
  title?: string
  text?: ReactNode
  /** The user's next step, shown below the card's controls. */
  hint?: string
  children?: ReactNode
}

/** The one card that the start-up page shows at a time. */
export function SetupCard({ title, text, hint, children }: Props) {
  return (
    <section className={styles.card}>
      {title && <Title order={1}>{title}</Title>}
      {text && (
        <Text c="dimmed" size="md" maw={440}>
          {text}
        </Text>
      )}
      {children}
      {hint && (
        <Text c="dimmed" size="xs">
          {hint}
        </Text>
      )}
    </section>
  )
}

export function StartupCardShell() {
  return (
    <SetupCard>
      <AppIcon size={96} />
    </SetupCard>
  )
}
