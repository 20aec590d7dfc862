import { type BoardCard, type QueueGroupKey, queueStatusLabel, useBoardStore } from '@ui/project'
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
