import { refreshDoneItems } from './done-items'
import { fetchBoardItems } from './fetch-board'

/** Asks the tracker again for everything that the board shows. */
export async function refreshBoard(): Promise<void> {
  // Open issues first: done items that the store still lists as open would be left out.
  await fetchBoardItems()
  // The next refresh tries again.
  refreshDoneItems().catch(() => {})
}
