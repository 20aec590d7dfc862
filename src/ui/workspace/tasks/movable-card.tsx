/*
 * Gives a card the way of moving that its face allows: sorting within a list, dragging, or none.
 * The drag listeners sit on the outer element, so the whole card can be grabbed, while the main
 * button gets the activator ref and the description. That is why `children` is a function: it
 * receives these props and puts them on the button. The data attributes are the same for all three
 * kinds, and `Glide` finds and matches the cards by `data-card`.
 */
import { useDraggable } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import { type ComponentProps, type ReactNode, useContext } from 'react'
import type { CardFace } from './describe-card'
import { TaskAreaContext } from './task-area'

interface Props {
  face: CardFace
  className?: string
  children: (main: ComponentProps<'button'>) => ReactNode
}

/** The element of a card, with what its main button needs for being dragged by keys. */
export function MovableCard(props: Props) {
  // Checked first, because a sortable card carries drag data as well. Each kind is a component of
  // its own, since hooks cannot be called conditionally.
  if (props.face.isSortable) return <SortableCard {...props} />
  return props.face.drag ? <DraggableCard {...props} /> : <FixedCard {...props} />
}

function SortableCard({ face, className, children }: Props) {
  // The library's own layout animation is off, as `Glide` already moves the cards to their new
  // places.
  const drag = useSortable({ id: dragId(face), data: face.drag, animateLayoutChanges: () => false })
  const { transform, transition, isDragging, setActivatorNodeRef, attributes } = drag
  // Only the vertical part is used, so cards that make room stay within their column and keep
  // their size.
  const style = { transform: transform ? `translate(0, ${transform.y}px)` : undefined, transition }
  return (
    <div ref={drag.setNodeRef} style={style} {...useCardProps(face, className, isDragging)} {...drag.listeners}>
      {children({ ref: setActivatorNodeRef, 'aria-describedby': attributes['aria-describedby'] })}
    </div>
  )
}

function DraggableCard({ face, className, children }: Props) {
  const { isDragging, setNodeRef, setActivatorNodeRef, attributes, listeners } = useDraggable({
    id: dragId(face),
    data: face.drag,
  })
  return (
    <div ref={setNodeRef} {...useCardProps(face, className, isDragging)} {...listeners}>
      {children({ ref: setActivatorNodeRef, 'aria-describedby': attributes['aria-describedby'] })}
    </div>
  )
}

/**
 * With an order set elsewhere, the card takes the hint handlers instead of drag listeners.
 * Spreading `false` or `undefined` adds nothing.
 */
function FixedCard({ face, className, children }: Props) {
  const { hintHandlers } = useContext(TaskAreaContext)
  return (
    <div {...useCardProps(face, className, false)} {...(face.isOrderedElsewhere && hintHandlers)}>
      {children({})}
    </div>
  )
}

function useCardProps(
  { id, item, isIdle, isAwaitingUser, open }: CardFace,
  className: string | undefined,
  isDragging: boolean,
) {
  const { droppedIssue } = useContext(TaskAreaContext)
  // Turns `false` into `undefined`, which drops the attribute, so a selector needs to test only
  // for its presence.
  const mark = (is: boolean | undefined) => is || undefined
  return {
    className,
    // An issue keeps its identity when an agent takes it, and when it is done.
    'data-card': item ? `issue-${item.number}` : id,
    'data-idle': mark(isIdle),
    'data-awaiting-user': mark(isAwaitingUser),
    'data-opens': mark(Boolean(open)),
    'data-dragging': mark(isDragging || (item !== undefined && item.number === droppedIssue)),
  }
}

/**
 * Keeps the two kinds apart: issue 7 is "done-7" in the done group and "7" in any other.
 */
const dragId = ({ drag }: CardFace) =>
  drag?.groupKey === 'done' ? `done-${drag.issueNumber}` : String(drag?.issueNumber)
