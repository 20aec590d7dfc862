import type { RepositoryWindowTab } from '@shared/schema/havrindel/v1/repository_window_pb'
import { parseStatusUpdate } from '@shared/tab-status'
import { type AgentTab, normalizeTab, useFileWritersStore } from '@ui/project'
import { launchParamsOf } from './launch-params'
import { tabCalls } from './tab-records'
import { findTab, isPersistentTab, useTabs } from './tabs-store'
import { clearActiveTab, setActiveView } from './view-store'

/** Tabs whose deletion is under way. Removing a worktree takes time, and until then the main process lists them. */
const deleting = new Set<string>()
let lastRequest = 0
let lastApplied = 0
/** The window's tabs right after the last request. */
let lastTabs: AgentTab[] = []

/** The first load of a project's tabs. It selects the tab that was active when the window closed. */
export async function loadTabs(initialActiveTabId = ''): Promise<void> {
  const { projectId } = useTabs.getState()
  await refreshTabs()
  if (useTabs.getState().projectId !== projectId) return
  for (const tab of useTabs.getState().tabs) if (tab.role === 'admin') void recordWriterIfDirty(tab)
  const active = findTab(initialActiveTabId)
  if (active && (!isPersistentTab(active) || active.sessionId)) setActiveView(active.id)
  useTabs.setState({ loading: false, loadProblem: null })
}

/** Reads the list again. What only the window knows, and what changed during the request, is kept. */
export async function refreshTabs(): Promise<void> {
  const { projectId, tabs: before } = useTabs.getState()
  if (!projectId) return
  const request = ++lastRequest
  const wasDeleting = new Set(deleting)
  const { tabs: records, problem } = await tabCalls.listTabs({ repositoryWindowId: projectId })
  if (useTabs.getState().projectId !== projectId || request < lastApplied) return
  lastApplied = request
  const listed = records.filter(({ id }) => !deleting.has(id) && !wasDeleting.has(id)).map(tabOfRecord)
  useTabs.setState({ missingReason: problem || null })
  lastTabs = mergeTabs(listed, before, useTabs.getState().tabs)
  setTabs(lastTabs)
}

/** Removes a tab from the window's list only. */
export function dropTab(tabId: string): void {
  if (findTab(tabId)) setTabs(useTabs.getState().tabs.filter(({ id }) => id !== tabId))
}

/** Removes a tab from the list at once and deletes it in the main process; rejects when that fails. */
export async function deleteTab(tabId: string): Promise<void> {
  deleting.add(tabId)
  dropTab(tabId)
  try {
    await tabCalls.deleteTab({ repositoryWindowId: useTabs.getState().projectId, tabId })
  } finally {
    deleting.delete(tabId)
  }
}

/** A command tab with uncommitted changes counts as having written files, whatever its chat shows. */
export async function recordWriterIfDirty({ id, worktreePath }: AgentTab): Promise<void> {
  if (!worktreePath) return
  const worktree = await WindowBridge.git.checkWorktree(worktreePath).catch(() => undefined)
  if (worktree?.isDirty) useFileWritersStore.getState().recordWrite(id)
}

function setTabs(tabs: AgentTab[]): void {
  useTabs.setState({ tabs })
  const { activeTabId } = useTabs.getState()
  if (activeTabId && !findTab(activeTabId)) clearActiveTab()
}

function tabOfRecord(record: RepositoryWindowTab): AgentTab {
  const tab = normalizeTab(record)
  const { commandPath } = launchParamsOf(tab)
  const command = /([^/\\]+)\.md$/.exec(commandPath ?? '')?.[1]
  const status = parseStatusUpdate(tab.lastStatusUpdate)
  // "Edited a.txt", and "Started" of earlier versions, say what the agent was doing. It may have finished long ago.
  const isOutdated = status?.hide_from_activity || status?.message === 'Started'
  return { ...tab, ...(command && { command, commandPath }), ...(isOutdated && { lastStatusUpdate: '' }) }
}

/** `before` is the window's list when `listed` was requested, `now` when it arrived. */
function mergeTabs(listed: AgentTab[], before: AgentTab[], now: AgentTab[]): AgentTab[] {
  const find = (tabs: AgentTab[], tabId: string) => tabs.find(({ id }) => id === tabId)
  const merged = listed.flatMap((tab) => {
    const old = find(before, tab.id)
    const current = find(now, tab.id)
    if (!current) return old ? [] : tab
    const exited = current.subtabs.filter(({ hasExited }) => hasExited)
    // Of several requests at once, an earlier one may have brought the tab.
    const known = old ?? find(lastTabs, tab.id)
    const changed = Object.entries(current).filter(([key, value]) => known?.[key as keyof AgentTab] !== value)
    return {
      ...tab,
      // The main process no longer lists a sub-tab whose program has ended, but its output is still to be read.
      subtabs: [...tab.subtabs.filter(({ id }) => !exited.some((one) => one.id === id)), ...exited],
      session: current.session,
      runId: current.runId,
      launchedAt: current.launchedAt,
      isCompleted: current.isCompleted,
      strategyState: current.strategyState,
      notificationState: current.notificationState,
      lastStatusUpdate: current.lastStatusUpdate,
      pullRequest: current.pullRequest ?? tab.pullRequest,
      followingIssueNumber: current.followingIssueNumber ?? tab.followingIssueNumber,
      spawnRuntime: tab.spawnRuntime ?? current.spawnRuntime,
      ...(current.session?.pty && { shellType: current.shellType }),
      ...(current.commandPath && { command: current.command, commandPath: current.commandPath }),
      ...(known && Object.fromEntries(changed)),
    }
  })
  return [...merged, ...now.filter(({ id }) => !find(before, id) && !find(listed, id))]
}
