import type { QueueGroupKey } from '../../board/queue-groups'

/** What a card carries while it is dragged. */
export interface TaskDragData {
  groupKey: QueueGroupKey
  issueNumber: number
  title: string
  role?: string
}

/** Where a card can be dropped: a whole column, or the place of another card. */
export type DropTarget = { column: QueueGroupKey } | { card: TaskDragData }

export type TaskDrop =
  { kind: 'dispatch'; role: string } | { kind: 'reorder'; placeOf: number } | { kind: 'move'; to: 'worker' | 'done' }

/** What dropping the card there does; nothing for most pairs of columns. */
export function decideDrop(dragged: TaskDragData, target: DropTarget, canDispatch: boolean): TaskDrop | undefined {
  const column = 'card' in target ? target.card.groupKey : target.column
  if (dragged.groupKey === 'done') return column === 'worker' ? { kind: 'move', to: 'worker' } : undefined
  if (column === 'in_progress')
    return canDispatch && dragged.title ? { kind: 'dispatch', role: dragged.role ?? 'worker' } : undefined
  if (column === 'done') return { kind: 'move', to: 'done' }
  const isOther = 'card' in target && target.card.issueNumber !== dragged.issueNumber
  return isOther ? { kind: 'reorder', placeOf: target.card.issueNumber } : undefined
}
