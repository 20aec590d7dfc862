import { Button } from '@mantine/core'
import type { BackgroundTask } from '@ui/session/conversation'
import styles from './background-tasks.module.css'
import { StatusLine } from './indicators'

interface Props {
  tasks: readonly BackgroundTask[]
  /** Missing for an agent in a terminal, where only its own screen can stop them. */
  onStop?(taskId: string): void
}

const LABELS = { 'sub-agent': 'Sub-agent', command: 'Command', task: 'Task' }

/** The agent's background sub-agents and commands. Stopping the turn leaves them running, so each can be stopped here. */
export function BackgroundTasks({ tasks, onStop }: Props) {
  if (tasks.length === 0) return null
  return (
    <ul className={styles.tasks} aria-label="Running in the background">
      {tasks.map(({ id, kind, description }) => (
        <li key={id}>
          <StatusLine isPlain>
            {LABELS[kind]} running{description && ': '}
            <b title={description}>{description}</b>
          </StatusLine>
          {onStop && (
            <Button variant="default" size="compact-xs" aria-label={`Stop ${description}`} onClick={() => onStop(id)}>
              Stop
            </Button>
          )}
        </li>
      ))}
    </ul>
  )
}
