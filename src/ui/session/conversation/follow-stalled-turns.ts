import { parseStatusUpdate } from '@shared/tab-status'
import type { AgentTab } from '@ui/project'
import { isLaunching, isPersistentTab, patchTab, statusText, useTabs } from '../tabs'
import { backgroundTasksOf } from './background-tasks'
import { getConversation, useConversations } from './conversations-store'
import { useWarmingUpStore } from './stores/warming-up-store'

/** The gap before a queued message or new instructions start the next turn is shorter. */
const QUIET_MS = 3000
const STATUS = 'Waiting for your reply'
/** Begins the status of an agent that was started only to explain why its preparation has failed. */
export const START_FAILURE = 'Could not start:'

/**
 * Marks a worker or reviewer that has ended its turn but still holds its issue, for example because its last message
 * asks something. It does nothing until the user writes, and would look as if it were working.
 */
export function followStalledTurns(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined

  function mark() {
    timer = undefined
    for (const tab of useTabs.getState().tabs) {
      const isMarked = tab.notificationState && tab.notificationState !== 'idle_prompt'
      if (isMarked || !isStalled(tab)) continue
      const saysWhy = parseStatusUpdate(tab.lastStatusUpdate)?.message.startsWith(START_FAILURE)
      const lastStatusUpdate = saysWhy ? tab.lastStatusUpdate : statusText({ message: STATUS })
      patchTab(tab.id, { notificationState: 'turn_ended', lastStatusUpdate })
    }
  }

  function update() {
    timer ??= setTimeout(mark, QUIET_MS)
    for (const tab of useTabs.getState().tabs) {
      if (tab.notificationState !== 'turn_ended' || isStalled(tab)) continue
      const isShown = parseStatusUpdate(tab.lastStatusUpdate)?.message === STATUS
      patchTab(tab.id, { notificationState: undefined, ...(isShown && { lastStatusUpdate: '' }) })
    }
  }

  const stops = [useConversations, useTabs, useWarmingUpStore].map((store) => store.subscribe(update))
  return () => {
    for (const stop of stops) stop()
    clearTimeout(timer)
  }
}

/** An agent that has handed its issue on also ends its session. */
function isStalled(tab: AgentTab): boolean {
  const { id, session, dispatchedIssueNumber, strategyState } = tab
  if (!session || !isPersistentTab(tab) || !dispatchedIssueNumber) return false
  const isStarting = isLaunching(id) || strategyState === 'running' || useWarmingUpStore.getState().tabs.has(id)
  return !isStarting && !getConversation(id).isTurnRunning && backgroundTasksOf(id).length === 0
}
