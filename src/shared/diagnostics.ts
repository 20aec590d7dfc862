/** The state of one project window, for the console. */
export interface DiagnosticsSnapshot {
  repositoryWindowId: string
  repositoryName: string
  /** Milliseconds since the epoch. */
  timestamp: number
  gate: { open: boolean; continuousWork: boolean; idleWorkers: number; idleReviewers: number }
  tabs: DiagnosticsTab[]
  issues: DiagnosticsIssue[]
}

export interface DiagnosticsTab {
  id: string
  name: string
  role: string
  status: 'idle' | 'active' | 'launching'
  sessionType: 'pty' | 'sdk' | null
  sessionId: string | null
  dispatchedIssueNumber: string | null
  dispatchedIssueTitle: string | null
  gitBranch: string | null
  workingDir: string | null
  spawnModel: string | null
  strategyState: string | null
  lastStatusUpdate: string | null
  prNumber: number | null
  command: string | null
  followingIssueNumber: number | null
}

export interface DiagnosticsIssue {
  number: number
  key: string | null
  title: string
  status: string
  issuetype: string | null
  hasDispatchLabel: boolean
  /** Given to an agent that has not moved it yet. After a reload the page does not know since when. */
  inflight: { timestamp?: number; tabId: string; tabName: string | null } | null
  queueState: 'queueing' | 'unqueueing' | null
  parentKey: string | null
  parentNumber: number | null
}

/** By the id of the project window. */
export type DiagnosticsMap = Record<string, DiagnosticsSnapshot>
