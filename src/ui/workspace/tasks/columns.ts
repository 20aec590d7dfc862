import type { BoardItem } from '@shared/issues'
import type { BoardCard, GroupedCards, QueueGroup, QueueGroupKey, RoleModelLabels } from '@ui/project'
import { MUTED_COLOR } from './agent-icon'
import { hasLiveSession } from './card-texts'

/** The contents of the columns, for the board and the list. */
export interface TaskColumns {
  grouped: GroupedCards
  counts: Partial<Record<QueueGroupKey, number>>
  roleModelLabels: RoleModelLabels
  /** The done issues; null when the tracker keeps them to itself. */
  done: { items: BoardItem[]; onLoadMore?: () => void } | null
}

/** Command tabs without an issue have their place among the work in progress only. */
export function cardsOf(grouped: GroupedCards, key: QueueGroupKey): BoardCard[] {
  const cards = grouped[key] ?? NO_CARDS
  const isEphemeral = ({ kind }: BoardCard) => kind === 'ephemeral'
  return key !== 'in_progress' && cards.some(isEphemeral) ? cards.filter((card) => !isEphemeral(card)) : cards
}

const NO_CARDS: BoardCard[] = []

/** A column that nothing happens in is muted. */
export function columnColor({ color }: QueueGroup, cards: BoardCard[], count: number): string {
  const isLive = cards.some(
    (card) => (card.kind === 'agent-idle' || card.kind === 'combined') && hasLiveSession(card.agent),
  )
  return (count > 0 || isLive) && color ? color : MUTED_COLOR
}

/** Marks a column that cards can be dropped on. */
export function dropZone(key: QueueGroupKey): string | undefined {
  return key === 'worker' || key === 'in_progress' ? key : undefined
}

/** The mark by which the product tour finds a column. */
export function tourMark(key: QueueGroupKey): string | undefined {
  if (key === 'in_progress') return 'dashboard-cards-worker'
  return key === 'human-review' ? 'dashboard-role-group-human-review' : undefined
}

export const FIRST_HEADER_TOUR_MARK = 'dashboard-stepper-component'
