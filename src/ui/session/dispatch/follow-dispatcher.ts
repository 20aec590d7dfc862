import type { DispatchDirective } from '@shared/dispatch'
import { errorMessageOf } from '@shared/error-message'
import {
  fetchBoardItems,
  findIssue,
  findTakers,
  groupsByStatus,
  type QueueGroupKey,
  useBoardStore,
  useSettingsStore,
} from '@ui/project'
import { IssueWithdrawn, launchSession } from '../launch'
import { log, updateTab, useTabs } from '../tabs'
import { giveIssueBack, leaveIssue } from './give-issue-back'
import { buildBoardState, buildCapacity, buildDiagnostics } from './reports'

const DIAGNOSTICS_DELAY_MS = 250
const WORK_COLUMNS = new Set<QueueGroupKey | undefined>(['worker', 'in_progress'])

/** Reports the board and the idle tabs to the window's dispatcher, and carries out what it directs. */
export function followDispatcher(): () => void {
  const stops = [
    WindowBridge.dispatch.onDirective((directive) => void carryOut(directive)),
    WindowBridge.dispatch.onTriggerFetch(() => void fetchBoardItems('scheduled')),
    WindowBridge.dispatch.onProblem((dispatchProblem) => useBoardStore.setState({ dispatchProblem })),
    WindowBridge.dispatch.onBlockers(useBoardStore.getState().setBlockers),
    WindowBridge.dispatch.onGivenUp((issues) => useBoardStore.setState({ givenUp: new Map(issues) })),
    // Capacity first: a reloaded page must close the gate before its board can start a dispatch.
    followCapacity(),
    followBoard(),
    followDiagnostics(),
    followTakenReviews(),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

const isContinuousWork = () => useSettingsStore.getState().repo?.continuousWork ?? false

const currentCapacity = () => buildCapacity(useTabs.getState(), isContinuousWork())

async function carryOut({ issueId, issueNumber, title, tabId, tabName, role }: DispatchDirective): Promise<void> {
  // The dispatcher decided from a report that may be out of date by now.
  const { gateOpen, activeIssueIds, idleTabsByRole } = currentCapacity()
  const isIdle = idleTabsByRole[role]?.some(({ id }) => id === tabId)
  if (!gateOpen || !isIdle || activeIssueIds.includes(issueId)) {
    WindowBridge.dispatch.clearPendingDirective(issueId, 'declined')
    return
  }
  try {
    const isStillWanted = () => WindowBridge.dispatch.isStillQueued(issueNumber, role)
    await launchSession(tabId, issueNumber, title, isStillWanted)
    WindowBridge.dispatch.clearPendingDirective(issueId, 'launched')
  } catch (error) {
    if (error instanceof IssueWithdrawn) {
      await leaveIssue(tabId, issueId)
      void fetchBoardItems('dispatch')
      WindowBridge.dispatch.clearPendingDirective(issueId, 'declined')
      return
    }
    log('error', 'dispatch/directive', `Failed to launch issue #${issueId} on ${tabName}: ${errorMessageOf(error)}`)
    await giveIssueBack(tabId, issueId, error)
    WindowBridge.dispatch.clearPendingDirective(issueId, 'failed')
  }
}

function followCapacity(): () => void {
  let sent = ''
  return watch([useTabs, useSettingsStore], () => {
    const capacity = currentCapacity()
    const text = JSON.stringify(capacity)
    if (text === sent) return
    sent = text
    WindowBridge.dispatch.reportCapacity(capacity)
  })
}

function followBoard(): () => void {
  let reported: unknown[] = []
  return watch([useBoardStore], () => {
    const board = useBoardStore.getState()
    const sources = [board.items, board.epics, board.trackerParams, board.workflow]
    if (sources.every((source, index) => source === reported[index])) return
    reported = sources
    const state = buildBoardState(board)
    if (state) WindowBridge.dispatch.reportBoardState(state)
  })
}

/**
 * A worker has an issue again whose review is still open. That review knows nothing of the new work, so it stays as a chat
 * without an issue, and the next one gets a tab of its own. Another AI review changes nothing that the user has reviewed.
 */
function followTakenReviews(): () => void {
  return watch([useTabs, useBoardStore], () => {
    const { tabs } = useTabs.getState()
    const reviews = tabs.filter(({ role, dispatchedIssueNumber }) => role === 'admin' && dispatchedIssueNumber)
    if (reviews.length === 0) return
    const board = useBoardStore.getState()
    const takers = findTakers(tabs, new Set())
    for (const { id, dispatchedIssueNumber: issue } of reviews) {
      const status = findIssue(board, issue)?.item.status ?? ''
      const isBack = WORK_COLUMNS.has(groupsByStatus(board.queueGroups).get(status))
      if (isBack && takers.get(Number(issue))?.role === 'worker') void updateTab(id, { dispatchedIssueNumber: '' })
    }
  })
}

/** The snapshot is built once per burst of changes, since it lists the whole board. */
function followDiagnostics(): () => void {
  let sent = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function send() {
    timer = undefined
    const tabs = useTabs.getState()
    const snapshot = {
      repositoryWindowId: tabs.projectId,
      repositoryName: useSettingsStore.getState().repoName ?? '',
      ...buildDiagnostics(tabs, useBoardStore.getState(), isContinuousWork()),
    }
    const text = JSON.stringify(snapshot)
    if (text === sent) return
    sent = text
    WindowBridge.diagnostics.pushSnapshot({ ...snapshot, timestamp: Date.now() })
  }

  const stop = watch([useTabs, useBoardStore, useSettingsStore], () => {
    timer ??= setTimeout(send, DIAGNOSTICS_DELAY_MS)
  })
  return () => {
    stop()
    clearTimeout(timer)
  }
}

/** Calls `onChange` now, and after every change of one of the stores. */
function watch(stores: { subscribe(listener: () => void): () => void }[], onChange: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(onChange))
  onChange()
  return () => {
    for (const stop of stops) stop()
  }
}
