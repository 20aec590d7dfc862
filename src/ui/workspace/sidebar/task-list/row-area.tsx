import { VisuallyHidden } from '@mantine/core'
import { createContext, type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { startIssue } from '../../actions/issues'
import { CardDrag } from '../../tasks/drag/card-drag'
import { useCardKeys } from '../../tasks/use-card-keys'
import styles from './sidebar-task-list.module.css'

export const RowDragContext = createContext<CardDrag | null>(null)

/** Gives the rows the board's arrow keys and dragging. Dropping an issue on Work in Progress starts it. */
export function RowArea({ rows, children }: { rows: unknown; children: ReactNode }) {
  const keys = useCardKeys()
  const [announcement, announce] = useState('')
  const [drag] = useState(
    () =>
      new CardDrag({
        canDrop: (_dragged, { column }) => column === 'in_progress',
        async onDrop({ issueNumber, title, role = 'worker' }, _target, row) {
          row.drop()
          await startIssue(issueNumber, title, role)
          row.release()
        },
        announce,
      }),
  )
  useEffect(() => drag.dispose, [drag])
  // biome-ignore lint/correctness/useExhaustiveDependencies(rows): the dragged row may be gone.
  useLayoutEffect(() => drag.refresh(), [drag, rows])
  return (
    <div className={styles.list} data-card-area {...keys}>
      <RowDragContext value={drag}>{children}</RowDragContext>
      <VisuallyHidden aria-live="assertive">{announcement}</VisuallyHidden>
    </div>
  )
}
