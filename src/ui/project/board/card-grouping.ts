import type { BoardCard, GroupedCards } from './board-card'
import { type BoardCards, type CardSources, groupBoardCards } from './group-board-cards'
import type { QueueGroupKey } from './queue-groups'
import { isSameList, isSameRecord, reuseEqual } from './reuse-equal'

/**
 * Like `groupBoardCards`, but cards and columns that have not changed since the last call stay the same objects: one
 * agent's new status line then redraws one card of thousands.
 */
export function createCardGrouping(): (sources: CardSources) => BoardCards {
  let last: BoardCards = { grouped: {}, ephemeral: [] }
  let lastSources: CardSources | undefined
  return (sources) => {
    if (lastSources && isSameRecord(sources, lastSources)) return last
    lastSources = sources
    const { grouped, ephemeral } = groupBoardCards(sources)
    last = { grouped: reuseColumns(grouped, last.grouped), ephemeral: reuseCards(ephemeral, last.ephemeral) }
    return last
  }
}

function reuseColumns(next: GroupedCards, last: GroupedCards): GroupedCards {
  const keys = Object.keys(next) as QueueGroupKey[]
  const grouped: GroupedCards = {}
  for (const key of keys) grouped[key] = reuseCards(next[key] ?? [], last[key] ?? [])
  const isSame = keys.length === Object.keys(last).length && keys.every((key) => grouped[key] === last[key])
  return isSame ? last : grouped
}

function reuseCards<Card extends BoardCard>(next: Card[], last: Card[]): Card[] {
  const cards = reuseEqual(next, last, (card) => ('agent' in card ? card.agent.id : card.item.number))
  return isSameList(cards, last) ? last : cards
}
