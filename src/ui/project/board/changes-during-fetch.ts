import type { BoardLists, StatusContext } from './move-issue'

/** Returns the same board when there is nothing to change. */
export type ListChange = (board: BoardLists & StatusContext) => BoardLists

const underWay = new Set<ListChange[]>()

/** A fetch that started before this change may not include it, so the change is replayed on its result. */
export function repeatAfterFetches(change: ListChange): void {
  for (const changes of underWay) changes.push(change)
}

/** Starts recording changes. The returned function stops and returns them. */
export function collectChanges(): () => ListChange[] {
  const changes: ListChange[] = []
  underWay.add(changes)
  return () => {
    underWay.delete(changes)
    return changes
  }
}
