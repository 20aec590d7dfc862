import type { BoardItem } from '@shared/issues'
import { useBoardStore } from './board-store'
import { reuseEqual } from './reuse-equal'

const DONE_PAGE_SIZE = 25

export const loadDoneItems = () => loadPage(0, DONE_PAGE_SIZE)

export const loadMoreDoneItems = () => loadPage(useBoardStore.getState().doneItems.length, DONE_PAGE_SIZE)

/** Loads again what is shown. */
export const refreshDoneItems = () => loadPage(0, Math.max(useBoardStore.getState().doneItems.length, DONE_PAGE_SIZE))

async function loadPage(offset: number, size: number): Promise<void> {
  const { trackerParams, doneItems: before } = useBoardStore.getState()
  if (!trackerParams) return
  // One more than is shown tells whether there are more.
  const page: BoardItem[] = await WindowBridge.tracker.getDoneItems({ ...trackerParams, limit: size + 1, offset })

  const { doneItems: known, items, epics } = useBoardStore.getState()
  // What was finished or taken up again meanwhile is not in the answer yet.
  const finished = offset === 0 ? known.filter((item) => !before.includes(item)) : known
  const elsewhere = new Set([...finished, ...items, ...epics].map(({ number }) => number))
  const loaded = page.slice(0, size).filter(({ number }) => !elsewhere.has(number))
  useBoardStore.setState({
    doneItems: [...finished, ...reuseEqual(loaded, known, ({ number }) => number)],
    doneHasMore: page.length > size,
  })
}
