import type { BoardItem } from '@shared/issues'
import { useBoardStore } from './board-store'
import { reuseEqual } from './reuse-equal'

const DONE_PAGE_SIZE = 25

export const loadDoneItems = () => inTurn(() => loadPage(0, DONE_PAGE_SIZE))

export const loadMoreDoneItems = () => inTurn((shown) => loadPage(shown, DONE_PAGE_SIZE))

/** Reloads the done issues that are shown. */
export const refreshDoneItems = () => inTurn((shown) => loadPage(0, Math.max(shown, DONE_PAGE_SIZE)))

let lastTurn = Promise.resolve()

/** Loads run one at a time, because each one's offset depends on the previous result. */
function inTurn(load: (shown: number) => Promise<void>): Promise<void> {
  const turn = lastTurn.then(() => load(useBoardStore.getState().doneItems.length))
  lastTurn = turn.catch(() => {})
  return turn
}

async function loadPage(offset: number, size: number): Promise<void> {
  const { trackerParams, doneItems: before } = useBoardStore.getState()
  if (!trackerParams) return
  // The extra item tells whether there is another page.
  const page: BoardItem[] = await WindowBridge.tracker.getDoneItems({ ...trackerParams, limit: size + 1, offset })

  const { doneItems: known, items, epics } = useBoardStore.getState()
  // The answer misses issues that were closed or reopened during the request.
  const finished = offset === 0 ? known.filter((item) => !before.includes(item)) : known
  const elsewhere = new Set([...finished, ...items, ...epics].map(({ number }) => number))
  const loaded = page.slice(0, size).filter(({ number }) => !elsewhere.has(number))
  useBoardStore.setState({
    doneItems: [...finished, ...reuseEqual(loaded, known, ({ number }) => number)],
    doneHasMore: page.length > size,
  })
}
