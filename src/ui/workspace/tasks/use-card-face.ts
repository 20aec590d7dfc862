import { type BoardCard, type QueueGroupKey, queueStatusLabel, useBoardStore } from '@ui/project'
import { type CardFace, describeCard } from './describe-card'
import { useTasks } from './tasks-context'

export interface CardProps {
  card: BoardCard
  groupKey: QueueGroupKey
  /** The column's colour. */
  color: string
}

export function useCardFace({ card, groupKey, color }: CardProps): CardFace {
  const tasks = useTasks()
  const queueText = useBoardStore(({ trackerParams, queueingIssues, unqueueingIssues }) =>
    queueStatusLabel(card, groupKey, trackerParams?.label, queueingIssues, unqueueingIssues),
  )
  return { ...describeCard(card, groupKey, color, tasks), queueText: queueText ?? undefined }
}
