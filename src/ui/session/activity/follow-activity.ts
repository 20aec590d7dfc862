import { computeQueueState, findTakers, useBoardStore } from '@ui/project'
import { log, useTabs } from '../tabs'
import { useAgentTabsStore } from './activity-log'
import { deriveEventActivity } from './event-activity'
import { deriveQueueActivity, type QueueState } from './queue-activity'
import { deriveTabActivity } from './tab-activity'

/** Fills the activity log. What a window finds when it opens is the baseline and makes no entries. */
export function followActivity(): () => void {
  const { appendActivity } = useAgentTabsStore.getState()
  const stops = [
    followTabs(),
    followQueues(),
    WindowBridge.onIvraEvent((event) => appendActivity(deriveEventActivity(event, useTabs.getState().tabs))),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function followTabs(): () => void {
  return useTabs.subscribe(({ tabs }, before) => {
    if (before.loading || tabs === before.tabs) return
    const earlier = new Map(before.tabs.map((tab) => [tab.id, tab]))
    const activities = tabs.flatMap((tab) => {
      const derived = tab === earlier.get(tab.id) ? [] : deriveTabActivity(tab, earlier.get(tab.id))
      for (const { message } of derived) log('info', 'activity/tabs', message, tab)
      return derived
    })
    useAgentTabsStore.getState().appendActivity(activities)
  })
}

function followQueues(): () => void {
  const computeQueues = (board: ReturnType<typeof useBoardStore.getState>) => {
    const { tabs, launching } = useTabs.getState()
    return computeQueueState(board, findTakers(tabs, launching))
  }
  const atStart = useBoardStore.getState()
  let previous: QueueState | undefined = atStart.items.length > 0 ? computeQueues(atStart) : undefined
  return useBoardStore.subscribe((board, before) => {
    const hasFetched = before.loading && !board.loading && !board.error
    if (!previous && !hasFetched) return
    const current = computeQueues(board)
    const activities = deriveQueueActivity(current, previous ?? current)
    for (const { message } of activities) log('info', 'activity/queues', message, { previous, current })
    previous = current
    useAgentTabsStore.getState().appendActivity(activities)
  })
}
