import { SortableContext, verticalListSortingStrategy } from '@dnd-kit/sortable'
import { type ReactNode, useMemo } from 'react'
import type { BoardCard } from '../board/board-card'
import type { QueueGroupKey } from '../board/queue-groups'
import { cardId } from './describe-card'
import { useTasks } from './tasks-context'
import { WindowedList } from './windowed-list'

interface Props {
  groupKey: QueueGroupKey
  cards: BoardCard[]
  usualHeight: number
  className?: string
  children: (card: BoardCard) => ReactNode
}

/** The cards of a column or section; with the local tracker, issues that are still to do can be put in order. */
export function ColumnCards({ groupKey, cards, usualHeight, className, children }: Props) {
  const { trackerParams } = useTasks()
  const isSorted = groupKey === 'worker' && trackerParams?.provider === 'local'
  const sortedIds = useMemo(
    () => cards.flatMap((card) => (card.kind === 'issue' ? String(card.item.number) : [])),
    [cards],
  )
  const list = (
    <WindowedList items={cards} idOf={cardId} usualHeight={usualHeight} className={className}>
      {children}
    </WindowedList>
  )
  if (!isSorted) return list
  return (
    <SortableContext items={sortedIds} strategy={verticalListSortingStrategy}>
      {list}
    </SortableContext>
  )
}
