import { type ReactNode, useContext } from 'react'
import type { CardFace } from './describe-card'
import styles from './drag/drag.module.css'
import { TaskAreaContext } from './task-area'
import { SelectedIssueContext } from './tasks-context'

interface Props {
  face: CardFace
  className: string | undefined
  children: ReactNode
}

/** A card's outer element: starts drags, and carries the id by which a move between columns is animated. */
export function CardFrame({ face, className, children }: Props) {
  const { id, item, drag, isSortable, isOrderedElsewhere, isIdle, isAwaitingUser, open } = face
  const { cardDrag, hintHandlers } = useContext(TaskAreaContext)
  const selectedIssue = useContext(SelectedIssueContext)
  const mark = (is: boolean | undefined) => is || undefined
  return (
    <div
      className={`${styles.card} ${className}`}
      // An issue stays the same card when an agent takes it, and when it is done.
      data-card={item ? `issue-${item.number}` : id}
      data-sortable={isSortable ? item?.number : undefined}
      data-idle={mark(isIdle)}
      data-awaiting-user={mark(isAwaitingUser)}
      data-opens={mark(Boolean(open))}
      data-selected={mark(item !== undefined && String(item.number) === selectedIssue)}
      onPointerDown={drag && ((event) => cardDrag?.press(event, drag))}
      {...(isOrderedElsewhere && hintHandlers)}
    >
      {children}
    </div>
  )
}
