import type { BoardLists, StatusContext } from './move-issue'

/** Gives the board back when there is nothing to change. */
export type ListChange = (board: BoardLists & StatusContext) => BoardLists

const underWay = new Set<ListChange[]>()

/** A board that was asked for before this change may not know it, so it is made again in the answer. */
export function repeatAfterFetches(change: ListChange): void {
  for (const changes of underWay) changes.push(change)
}

/** Returns what ends the collection and gives the changes made since. */
export function collectChanges(): () => ListChange[] {
  const changes: ListChange[] = []
  underWay.add(changes)
  return () => {
    underWay.delete(changes)
    return changes
  }
}
