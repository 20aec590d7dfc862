import type { TrackerParams } from './issues'

/** Marks the issues that agents may take, in a project whose workflow names no other label. */
export const DEFAULT_DISPATCH_LABEL = 'ivra'

export interface DispatchItem {
  number: number
  status: string
  title: string
  labels?: string[]
  parent_number?: number
  issuetype?: string
  is_blocked?: boolean
}

/** The board as a project window last saw it. */
export interface DispatchBoardState {
  /** In board order. */
  items: DispatchItem[]
  epics: DispatchItem[]
  /** Marks an issue as waiting for an agent. */
  dispatchLabel: string
  /** The names of the statuses in each queue. */
  roleStatusMappings: Record<string, string[]>
  /** The workflow's name for the status that a started epic gets. */
  inProgressStatus?: string
  trackerParams: TrackerParams
  repositoryWindowId: string
}

export interface DispatchCapacity {
  /** False until the window has taken its earlier sessions up again. */
  gateOpen: boolean
  settings: { continuousWork: boolean }
  /** The issue numbers, as text, that a tab works on. */
  activeIssueIds: string[]
  idleTabsByRole: Record<string, { id: string; name: string }[]>
}

/** A page declines a directive when its reports were out of date, and one that has failed was given back to the queue. */
export type DirectiveOutcome = 'launched' | 'declined' | 'failed'

/** The outcome of a request to queue or unqueue an issue. */
export interface QueueOutcome {
  success: boolean
  /** Why it failed, for the user. */
  reason?: string
}

export interface DispatchDirective {
  type: 'launchOnTab'
  /** The issue number as text. */
  issueId: string
  issueNumber: number
  title: string
  tabId: string
  tabName: string
  role: string
}
