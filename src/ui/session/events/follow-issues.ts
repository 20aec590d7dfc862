import { type AgentTab, findIssue, useBoardStore } from '@ui/project'
import { carryDraftOver } from '../conversation'
import { dismissCompletedTab, dismissUnlessInUse, launchEphemeralCommand } from '../launch'
import { activateTab, updateTab, useTabs } from '../tabs'
import { decideFollowing, type FollowingStep } from './issue-following-rules'

/** Moves the user's view along with an issue when the tab that worked on it completes. */
export function followIssues(): () => void {
  let previousActiveTabId = ''
  let isScheduled = false
  let isStopped = false

  function react() {
    isScheduled = false
    if (isStopped) return
    const { tabs, activeTabId, activeSubtabId } = useTabs.getState()
    const steps = decideFollowing({ tabs, activeTabId, activeSubtabId, previousActiveTabId, awaitsHumanReview })
    previousActiveTabId = activeTabId
    for (const step of steps) take(step)
  }

  // An operation changes a tab in several steps; the rules only look at the result.
  function schedule() {
    if (!isScheduled) queueMicrotask(react)
    isScheduled = true
  }

  const stops = [useTabs.subscribe(schedule), useBoardStore.subscribe(schedule)]
  return () => {
    isStopped = true
    for (const stop of stops) stop()
  }
}

function take(step: FollowingStep): void {
  const { tab } = step
  if ('next' in step && step.next) carryDraftOver(tab.id, step.next.id)
  if (step.kind === 'dismiss') dismissCompletedTab(tab.id)
  else letGo(tab, 'next' in step && step.next !== undefined)
  if (step.kind === 'human-review') {
    const tabName = findIssue(useBoardStore.getState(), String(step.issueNumber))?.item.title
    void launchEphemeralCommand('human-review', step.issueNumber, { tabName, draftOf: tab.id })
  }
  if (step.kind === 'move-on') {
    void updateTab(step.next.id, { followingIssueNumber: tab.followingIssueNumber })
    activateTab(step.next.id)
  }
}

/**
 * A tab that is kept for its changes can then be opened again without moving on. When another one has its issue, the
 * board must not show it as the issue's review any more.
 */
function letGo({ id, role }: AgentTab, isTakenOver: boolean): void {
  void updateTab(id, { followingIssueNumber: 0, ...(isTakenOver && { dispatchedIssueNumber: '' }) })
  if (role === 'admin') void dismissUnlessInUse(id)
}

export function awaitsHumanReview(issueNumber: number): boolean {
  const board = useBoardStore.getState()
  const status = findIssue(board, String(issueNumber))?.item.status
  return board.queueGroups.some(({ key, statusNames }) => key === 'human-review' && statusNames.includes(status ?? ''))
}
