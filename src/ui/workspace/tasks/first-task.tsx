import { Button, Text, Title } from '@mantine/core'
import { useBoardStore } from '@ui/project'
import { Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import styles from './first-task.module.css'

/** Keeps the empty state from flashing before the first fetch starts. */
const EMPTY_DELAY_MS = 400

/** The board's empty state. */
export function FirstTask({ onStart }: { onStart(): void }) {
  return (
    <div className={styles.card}>
      <Title order={2}>Let's get started</Title>
      <Text c="dimmed">Plan or pair on tasks, Ivra routes them to agents.</Text>
      <Button fullWidth leftSection={<Plus size={14} />} onClick={() => onStart()} className={styles.start}>
        New Task
      </Button>
    </div>
  )
}

/** Whether the project has nothing to show yet. */
export function useIsUnused(hasWipSessions: boolean): boolean {
  const isEmpty = useBoardStore(
    // Without a workflow, nothing is known of the project's issues.
    ({ workflow, items, doneItems, error }) =>
      workflow !== null && items.length === 0 && doneItems.length === 0 && error === null,
  )
  const [isUnused, setIsUnused] = useState(false)
  const isIdle = isEmpty && !hasWipSessions
  // Selected only while it matters, or each background fetch would render the whole board twice.
  const isLoading = useBoardStore(({ loading }) => loading && isIdle && !isUnused)
  useEffect(() => {
    if (!isIdle) setIsUnused(false)
    if (!isIdle || isLoading) return
    const timer = setTimeout(() => setIsUnused(true), EMPTY_DELAY_MS)
    return () => clearTimeout(timer)
  }, [isIdle, isLoading])
  return isUnused && isIdle
}
