/*
 * Makes a column a drop target and highlights it only if `decideDrop` finds a use for the dragged
 * card there, so hovering alone is not enough.
 */
import { useDroppable } from '@dnd-kit/core'
import type { ComponentProps } from 'react'
import type { QueueGroupKey } from '../board/queue-groups'
import { decideDrop, type TaskDragData } from './drag/decide-drop'
import { dropZoneId } from './drag/drop-target'
import { useTasks } from './tasks-context'

/**
 * Any other column is disabled as a target, so it is never reported as being under a card.
 */
const DROP_COLUMNS = new Set<QueueGroupKey>(['worker', 'in_progress', 'done'])

/** A column or section, marked `data-over` while a card is over it that can be dropped there. */
export function DropZone({ column, ...section }: ComponentProps<'section'> & { column: QueueGroupKey }) {
  const { onDispatchIssue } = useTasks()
  const { setNodeRef, isOver, active } = useDroppable({ id: dropZoneId(column), disabled: !DROP_COLUMNS.has(column) })
  const dragged = active?.data.current as TaskDragData | undefined
  const isUseful = isOver && dragged && decideDrop(dragged, { column }, Boolean(onDispatchIssue))
  // `undefined` leaves the attribute out, while `false` would be written as text and still match a
  // `[data-over]` selector.
  return <section ref={setNodeRef} data-over={isUseful ? true : undefined} {...section} />
}
