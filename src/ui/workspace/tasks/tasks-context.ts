import type { BoardItem, TrackerParams } from '@shared/issues'
import type { ActionInfo, AgentTab, QueueGroup, QueueGroupKey } from '@ui/project'
import { createContext, useContext } from 'react'

/** The actions of cards. */
export interface TaskActions {
  onTabClick(tab: AgentTab): void
  onOpenIssueInTracker(issueNumber: number): void
  onDispatchIssue(issueNumber: number, title: string, role: string): unknown
  onUnqueueIssue(issueNumber: number): unknown
  onLaunchHumanReview(issueNumber: number, title: string): unknown
  /** For an issue in a working status that no agent works on. */
  onResetOrphan(item: BoardItem, groupKey: QueueGroupKey): void
  onStopSession(tab: AgentTab): void
  onCloseAdminTab(tab: AgentTab): void
}

/** Data and actions that all cards of the board and the list share. */
export interface Tasks extends TaskActions {
  onSelectIssue(issueNumber: string): void
  trackerParams: TrackerParams | null
  queueGroups: QueueGroup[]
  /** By status name. */
  statusColors: ReadonlyMap<string, string>
  actionableStatuses: ReadonlyMap<string, ActionInfo>
}

/** The issue whose details are open. A context of its own, because it changes with every click. */
export const SelectedIssueContext = createContext<string | null>(null)

export const TasksContext = createContext<Tasks | null>(null)

export function useTasks(): Tasks {
  const tasks = useContext(TasksContext)
  if (!tasks) throw new Error('Cards are drawn within a tasks view')
  return tasks
}
