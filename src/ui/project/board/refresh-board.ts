import { refreshDoneItems } from './done-items'
import { fetchBoardItems } from './fetch-board'

/** Asks the tracker again for everything that the board shows. */
export async function refreshBoard(): Promise<void> {
  // In this order, as an issue that has just been finished still counts as open until then.
  await fetchBoardItems()
  // The next refresh tries again.
  refreshDoneItems().catch(() => {})
}
