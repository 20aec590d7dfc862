import type { BoardCard } from '../board/board-card'
import { useBoardStore } from '../board/board-store'
import { queueStatusLabel } from '../board/card-actions'
import type { QueueGroupKey } from '../board/queue-groups'
import { type CardFace, describeCard } from './describe-card'
import { useTasks } from './tasks-context'

export interface CardProps {
  card: BoardCard
  groupKey: QueueGroupKey
  /** Of the column. */
  color: string
}

export function useCardFace({ card, groupKey, color }: CardProps): CardFace {
  const tasks = useTasks()
  const queueText = useBoardStore(({ trackerParams, queueingIssues, unqueueingIssues }) =>
    queueStatusLabel(card, groupKey, trackerParams?.label, queueingIssues, unqueueingIssues),
  )
  const face = describeCard(card, groupKey, color, tasks)
  return { ...face, note: queueText ?? face.note }
}
