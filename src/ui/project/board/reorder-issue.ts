import type { BoardItem } from '@shared/issues'
import { useBoardStore } from './board-store'
import { changeAtOnce } from './change-at-once'
import type { BoardLists } from './move-issue'
import { columnFinder } from './queue-groups'
import { RANK_STEP, rankOf } from './rank'

/**
 * Moves a card to another place in the store's `items` at once; when the tracker refuses, puts it back and rejects with
 * the reason.
 */
export async function reorderIssueOptimistic(issueNumber: number, index: number): Promise<void> {
  const { trackerParams, items, queueGroups } = useBoardStore.getState()
  const from = items.findIndex(({ number }) => number === issueNumber)
  const item = items[from]
  if (!trackerParams || !item || from === index) return

  // `items` holds the cards of all columns, but only cards of the same column are neighbours.
  const columnOf = columnFinder(queueGroups)
  const isNeighbour = ({ status }: BoardItem) => columnOf(status) === columnOf(item.status)
  const others = items.toSpliced(from, 1)
  const above = others.slice(0, index).findLast(isNeighbour)
  const below = others.slice(index).filter(isNeighbour)
  const moves = makeRoom(issueNumber, above, below)
  const ranks = new Map(moves.map((move) => [move.issueNumber, rankBetween(move.rankBefore, move.rankAfter)]))
  await changeAtOnce(
    String(issueNumber),
    (board) => placeBetween(board, issueNumber, ranks, above, below[0]),
    async () => {
      for (const move of moves) await WindowBridge.tracker.reorderIssue({ ...trackerParams, ...move })
    },
  )
}

interface Move {
  issueNumber: number
  rankBefore: number | null
  rankAfter: number | null
}

/**
 * Usually only the issue itself moves. But cards that come from different columns can have one rank, and between them
 * there is no place until those below have moved down.
 */
function makeRoom(issueNumber: number, above: BoardItem | undefined, below: BoardItem[]): Move[] {
  const rankBefore = above ? rankOf(above) : null
  const hasRoom = (card: BoardItem) => {
    const rank = rankBetween(rankBefore, rankOf(card))
    return rank < rankOf(card) && (rankBefore === null || rank > rankBefore)
  }
  const next = below.findIndex(hasRoom)
  const nextCard = below[next]
  let rankAfter = nextCard ? rankOf(nextCard) : null
  const moves: Move[] = []
  for (const { number } of [...(next < 0 ? below : below.slice(0, next))].reverse()) {
    moves.push({ issueNumber: number, rankBefore, rankAfter })
    rankAfter = rankBetween(rankBefore, rankAfter)
  }
  return [...moves, { issueNumber, rankBefore, rankAfter }]
}

/** The same formula as the local tracker's. */
function rankBetween(above: number | null, below: number | null): number {
  if (above !== null && below !== null) return (above + below) / 2
  if (below !== null) return below - RANK_STEP
  return (above ?? 0) + RANK_STEP
}

function placeBetween(
  board: BoardLists,
  issueNumber: number,
  ranks: ReadonlyMap<number, number>,
  above: BoardItem | undefined,
  below: BoardItem | undefined,
): BoardLists {
  const from = board.items.findIndex(({ number }) => number === issueNumber)
  const item = board.items[from]
  if (!item) return board
  const ranked = (card: BoardItem) => {
    const rank = ranks.get(card.number)
    return rank === undefined || rank === card.rank ? card : { ...card, rank }
  }
  const others = board.items.toSpliced(from, 1).map(ranked)
  const indexOf = (neighbour?: BoardItem) => others.findIndex(({ number }) => number === neighbour?.number)
  const place = indexOf(above) + 1 || indexOf(below)
  const index = place === -1 ? from : place
  if (index === from && item.rank === ranks.get(issueNumber)) return board
  return { items: others.toSpliced(index, 0, ranked(item)), epics: board.epics, doneItems: board.doneItems }
}
