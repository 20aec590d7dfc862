import type { DiagnosticsIssue, DiagnosticsSnapshot, DiagnosticsTab } from '@shared/diagnostics'
import type { DispatchBoardState, DispatchCapacity } from '@shared/dispatch'
import type { BoardItem } from '@shared/issues'
import { resolveRoleStatusDisplayNames, statusNames } from '@shared/workflow-statuses'
import { type AgentTab, findTakers, type RoleHomeStatuses, type useBoardStore } from '@ui/project'
import { isPersistentTab, type TabsState } from '../tabs/tabs-store'

type Board = ReturnType<typeof useBoardStore.getState>
type Tabs = Pick<TabsState, 'tabs' | 'launching' | 'resumePhaseComplete'>

/** Undefined until the workflow is loaded, and for a project without a usable tracker. */
export function buildBoardState({
  items,
  epics,
  trackerParams,
  roleHomeStatuses,
  workflow,
}: Board): DispatchBoardState | undefined {
  if (!trackerParams || !workflow) return undefined
  const toDispatchItem = ({ number, status, title, labels, parent_number, issuetype, is_blocked }: BoardItem) => {
    return { number, status, title, labels, parent_number, issuetype, is_blocked }
  }
  const queues = Object.keys(workflow.queue).map((key) => [key, resolveRoleStatusDisplayNames(workflow, key)])
  return {
    items: items.map(toDispatchItem),
    epics: epics.map(toDispatchItem),
    trackerParams,
    roleStatusMappings: Object.fromEntries(queues),
    inProgressStatus: statusNames(workflow).get('in_progress') ?? roleHomeStatuses.worker,
    dispatchLabel: trackerParams.label,
    repositoryWindowId: trackerParams.repository_window_id ?? '',
  }
}

export function buildCapacity(state: Tabs, continuousWork: boolean): DispatchCapacity {
  const idleTabsByRole: DispatchCapacity['idleTabsByRole'] = {}
  const activeIssueIds: string[] = []
  for (const tab of state.tabs) {
    const { id, name, role = '', dispatchedIssueNumber } = tab
    const isRunning = Boolean(tab.session) || state.launching.has(id)
    const awaitsResume = Boolean(tab.sessionId && dispatchedIssueNumber)
    if (!isRunning && !awaitsResume) idleTabsByRole[role] = [...(idleTabsByRole[role] ?? []), { id, name }]
    // Opening a tab that awaits its resume starts its agent, so no other tab may have taken the issue meanwhile. A human
    // review holds no issue: its tab can stay open long after it has sent the issue back to the agents.
    else if (dispatchedIssueNumber && isPersistentTab(tab)) activeIssueIds.push(dispatchedIssueNumber)
  }
  return { idleTabsByRole, activeIssueIds, gateOpen: state.resumePhaseComplete, settings: { continuousWork } }
}

export function buildDiagnostics(
  state: Tabs,
  board: Board,
  continuousWork: boolean,
): Pick<DiagnosticsSnapshot, 'gate' | 'tabs' | 'issues'> {
  const { worker = [], reviewer = [] } = buildCapacity(state, continuousWork).idleTabsByRole
  const takers = findTakers(state.tabs, state.launching)
  return {
    gate: {
      open: state.resumePhaseComplete,
      continuousWork,
      idleWorkers: worker.length,
      idleReviewers: reviewer.length,
    },
    tabs: state.tabs.map((tab) => describeTab(tab, state.launching.has(tab.id))),
    issues: board.items.map((item) => describeIssue(item, board, takers.get(item.number))),
  }
}

function describeTab(tab: AgentTab, isLaunching: boolean): DiagnosticsTab {
  return {
    id: tab.id,
    name: tab.name,
    role: tab.role ?? '',
    status: isLaunching ? 'launching' : tab.session ? 'active' : 'idle',
    sessionType: tab.session?.pty ? 'pty' : tab.session?.sdk ? 'sdk' : null,
    sessionId: tab.sessionId || null,
    dispatchedIssueNumber: tab.dispatchedIssueNumber || null,
    dispatchedIssueTitle: tab.dispatchedIssueTitle || null,
    gitBranch: tab.gitBranch || null,
    workingDir: tab.workingDir || null,
    spawnModel: tab.spawnModel || null,
    strategyState: tab.strategyState ?? null,
    lastStatusUpdate: tab.lastStatusUpdate || null,
    prNumber: tab.prNumber || null,
    command: tab.command || null,
    followingIssueNumber: tab.followingIssueNumber || null,
  }
}

function describeIssue(item: BoardItem, board: Board, taker: AgentTab | undefined): DiagnosticsIssue {
  const id = String(item.number)
  const label = board.trackerParams?.label
  const isClaimed = item.status === board.roleHomeStatuses[taker?.role as keyof RoleHomeStatuses]
  return {
    number: item.number,
    key: item.key || null,
    title: item.title,
    status: item.status,
    issuetype: item.issuetype ?? null,
    hasDispatchLabel: Boolean(label && item.labels.includes(label)),
    inflight: taker && !isClaimed ? { timestamp: taker.launchedAt, tabId: taker.id, tabName: taker.name } : null,
    queueState: board.queueingIssues.has(id) ? 'queueing' : board.unqueueingIssues.has(id) ? 'unqueueing' : null,
    parentKey: item.parent_key ?? null,
    parentNumber: item.parent_number ?? null,
  }
}
