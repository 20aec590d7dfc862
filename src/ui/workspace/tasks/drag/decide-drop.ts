import type { QueueGroupKey } from '@ui/project'

/** The data of a card that can be dragged. */
export interface TaskDragData {
  groupKey: QueueGroupKey
  issueNumber: number
  title: string
  role?: string
}

export interface DropTarget {
  column: QueueGroupKey
  /** The issue in that column whose place the card would take. */
  placeOf?: number
}

type TaskDrop =
  { kind: 'dispatch'; role: string } | { kind: 'move'; to: 'worker' | 'done' } | { kind: 'reorder'; placeOf: number }

/** Decides the effect of dropping a card on a column. Most pairs of columns have none. */
export function decideDrop(
  { groupKey, issueNumber, title, role = 'worker' }: TaskDragData,
  { column, placeOf = issueNumber }: DropTarget,
): TaskDrop | undefined {
  if (groupKey === 'done') return column === 'worker' ? { kind: 'move', to: 'worker' } : undefined
  if (column === 'done') return { kind: 'move', to: 'done' }
  if (column === 'in_progress') return title ? { kind: 'dispatch', role } : undefined
  return placeOf === issueNumber ? undefined : { kind: 'reorder', placeOf }
}
