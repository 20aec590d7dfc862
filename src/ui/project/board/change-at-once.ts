import { useBoardStore } from './board-store'
import { type ListChange, repeatAfterFetches } from './changes-during-fetch'
import { findIssue } from './move-issue'

/**
 * Shows a change of one issue before the tracker has made it. When the tracker refuses, the card goes back to its place
 * and the promise rejects with the reason.
 */
export async function changeAtOnce(
  issueNumber: string,
  change: ListChange,
  request: () => Promise<unknown>,
): Promise<void> {
  const before = useBoardStore.getState()
  const found = findIssue(before, issueNumber)
  useBoardStore.setState(change)
  const shown = findIssue(useBoardStore.getState(), issueNumber)
  try {
    await request()
  } catch (error) {
    const now = useBoardStore.getState()
    // A card that was replaced during the request is newer than the remembered one.
    if (found && findIssue(now, issueNumber)?.item === shown?.item) {
      const lists = { items: now.items, epics: now.epics, doneItems: now.doneItems }
      if (shown) lists[shown.list] = lists[shown.list].filter(({ number }) => number !== found.item.number)
      lists[found.list] = lists[found.list].toSpliced(before[found.list].indexOf(found.item), 0, found.item)
      useBoardStore.setState(lists)
    }
    throw error
  }
  // A fetch that started before the tracker made the change may have overwritten it in the store.
  repeatAfterFetches(change)
  useBoardStore.setState(change)
}
