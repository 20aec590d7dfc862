import type { BoardCard } from '../board/board-card'
import { useBoardStore } from '../board/board-store'
import { queueStatusLabel } from '../board/card-actions'
import type { QueueGroupKey } from '../board/queue-groups'

/** What becomes of an issue that is waiting for an agent. */
export function useQueueText(card: BoardCard, groupKey: QueueGroupKey): string | undefined {
  return useBoardStore(({ trackerParams, queueingIssues, unqueueingIssues }) =>
    queueStatusLabel(card, groupKey, trackerParams?.label, queueingIssues, unqueueingIssues),
  )
}
