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
  const below = others.slice(index).find(isNeighbour)
  const rankBefore = above ? rankOf(above) : null
  const rankAfter = below ? rankOf(below) : null

  const rank = rankBetween(rankBefore, rankAfter)
  await changeAtOnce(
    String(issueNumber),
    (board) => placeBetween(board, issueNumber, rank, above, below),
    () => WindowBridge.tracker.reorderIssue({ ...trackerParams, issueNumber, rankBefore, rankAfter }),
  )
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
  rank: number,
  above: BoardItem | undefined,
  below: BoardItem | undefined,
): BoardLists {
  const from = board.items.findIndex(({ number }) => number === issueNumber)
  const item = board.items[from]
  if (!item) return board
  const others = board.items.toSpliced(from, 1)
  const indexOf = (neighbour?: BoardItem) => others.findIndex(({ number }) => number === neighbour?.number)
  const place = indexOf(above) + 1 || indexOf(below)
  const index = place === -1 ? from : place
  if (index === from && item.rank === rank) return board
  return { items: others.toSpliced(index, 0, { ...item, rank }), epics: board.epics, doneItems: board.doneItems }
}
