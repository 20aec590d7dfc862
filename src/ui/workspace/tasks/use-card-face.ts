import { type BoardCard, hasQueueRequest, type QueueGroupKey, useBoardStore } from '@ui/project'
import { useBackgroundStatus } from '@ui/session/conversation'
import { useRedrawAtMidnight } from '@ui/shell'
import { queueText as queueTextOf } from './card-texts'
import { type CardFace, describeCard } from './describe-card'
import { useTasks } from './tasks-context'
import { useClosedText } from './use-closed-text'

export interface CardProps {
  card: BoardCard
  groupKey: QueueGroupKey
  /** The column's colour. */
  color: string
}

export function useCardFace({ card, groupKey, color }: CardProps): CardFace {
  const tasks = useTasks()
  const queueText = useBoardStore((board) => queueTextOf(card, groupKey, board))
  const closedText = useClosedText('item' in card ? card.item : undefined, 'agent' in card ? card.agent : undefined)
  const isRequested = useBoardStore((board) => hasQueueRequest(card, board))
  useRedrawAtMidnight()
  const face = describeCard(card, groupKey, color, tasks)
  const backgroundStatus = useBackgroundStatus('agent' in card ? card.agent.id : '')
  const note = (!face.isAwaitingUser && backgroundStatus) || face.note
  return {
    ...face,
    note,
    closedText: isRequested ? undefined : closedText,
    queueText: isRequested || !closedText ? queueText : undefined,
    buttons: isRequested ? [] : face.buttons,
  }
}
