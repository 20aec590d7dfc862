import type { QueueItem } from '@ui/project'
import { createStore } from '@ui/shell'

export type ActivityType =
  | 'session_changed'
  | 'agent_completed'
  | 'needs_attention'
  | 'tab_renamed'
  | 'pr_created'
  | 'pr_merged'
  | 'agent_status'
  | 'work_started'
  | 'issue_dispatched'
  | 'branch_changed'
  | 'issue_rejected'
  | 'ready_to_close'
  | 'queue_changed'
  | 'human_review_ready'

export interface Activity {
  category: 'tabs' | 'queues'
  type: ActivityType
  message: string
  tabId?: string
  /** The tab's name when the entry was made. */
  tabName?: string
  issueNumber?: string
  prNumber?: string
  /** For "human_review_ready": the issues that newly wait for a review. */
  data?: QueueItem[]
}

export interface ActivityLogEntry extends Activity {
  /** Unlike the position in the log, it stays when older entries are dropped. */
  id: number
  /** ISO time. */
  timestamp: string
}

const ACTIVITY_LOG_CAP = 500

interface AgentTabsState {
  /** Oldest first. */
  activityLog: readonly ActivityLogEntry[]
  appendActivity(activities: Activity[]): void
}

/** The activity log of the window's agents and queues. The tabs themselves are in `useTabs`. */
export const useAgentTabsStore = createStore<AgentTabsState>((set, get) => ({
  activityLog: [],

  appendActivity(activities) {
    if (activities.length === 0) return
    const { activityLog } = get()
    const firstId = (activityLog.at(-1)?.id ?? 0) + 1
    const timestamp = new Date().toISOString()
    const entries = activities.map((activity, index) => ({ ...activity, id: firstId + index, timestamp }))
    set({ activityLog: [...activityLog, ...entries].slice(-ACTIVITY_LOG_CAP) })
  },
}))
