import type { BoardItem } from '@shared/issues'
import { useBoardStore } from './board-store'
import { reuseEqual } from './reuse-equal'

const DONE_PAGE_SIZE = 25

export const loadDoneItems = () => loadPage(0)

export const loadMoreDoneItems = () => loadPage(useBoardStore.getState().doneItems.length)

async function loadPage(offset: number): Promise<void> {
  const { trackerParams } = useBoardStore.getState()
  if (!trackerParams) return
  // One more than is shown tells whether there are more.
  const page = await WindowBridge.tracker.getDoneItems({ ...trackerParams, limit: DONE_PAGE_SIZE + 1, offset })
  const { doneItems: known } = useBoardStore.getState()
  const shown = reuseEqual<BoardItem>(page.slice(0, DONE_PAGE_SIZE), known, ({ number }) => number)
  const isKnown = new Set(offset === 0 ? [] : known.map(({ number }) => number))
  useBoardStore.setState({
    doneItems: [...(offset === 0 ? [] : known), ...shown.filter(({ number }) => !isKnown.has(number))],
    doneHasMore: page.length > DONE_PAGE_SIZE,
  })
}
