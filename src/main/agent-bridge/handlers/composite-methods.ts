import type { DatabaseConnection } from '@main/core/database/connection'
import { finalizeEpic, quickCreateIssue } from '@main/integrations'
import { findTab, listTabsOfProject } from '@main/projects'
import type { Caller, CallingTab } from './calling-tab'
import type { TrackerMethod } from './issue-methods'

interface NewIssue extends Caller {
  title: string
  body: string
  assignees?: string[]
  issuetype?: string
  status?: string
  parent_id?: string
}

interface IssueReference {
  number: number
  key: string
  node_id: string
}

interface FinishedEpic extends Caller {
  epic: IssueReference
  sub_issues: IssueReference[]
  blocker_links?: { outward_node_id: string; inward_node_id: string }[]
  start_immediately?: boolean
}

/** The methods that combine tracker calls or reshape their results. */
export function createCompositeMethods(connection: DatabaseConnection, tab: CallingTab): Record<string, TrackerMethod> {
  return {
    async quickCreateIssue(tracker, { title, body, assignees, issuetype, status, parent_id, ...caller }: NewIssue) {
      const issue = { title, body, assignees, issuetype, status, parentId: parent_id }
      const created = await quickCreateIssue(tracker, issue, tab.sprints(caller))
      return { ...created, idle_worker_count: countIdleWorkers(connection, caller) }
    },

    async finalizeEpic(tracker, { epic, sub_issues, blocker_links, start_immediately, ...caller }: FinishedEpic) {
      const dispatchLabel = start_immediately ? tab.dispatchLabel(caller) : undefined
      const startedStatus = tab.statusName(caller, 'in_progress')
      const plan = { epic, subIssues: sub_issues, blockerLinks: blocker_links, dispatchLabel, startedStatus }
      return finalizeEpic(tracker, plan, tab.sprints(caller))
    },

    async checkBlockers(tracker, { issue_number }: { issue_number: number }) {
      // Reading each blocker by its number would miss those that are not on the board or belong to another project.
      const blockers = (await tracker.getOpenBlockers(issue_number)).map(({ number }) => ({ number, state: 'OPEN' }))
      return { blocked: blockers.length > 0, blockers }
    },
  }
}

/** Counts the idle worker tabs of the caller's project. */
function countIdleWorkers(connection: DatabaseConnection, { tab_id = '' }: Caller): number {
  const tabs = listTabsOfProject(connection, findTab(connection, tab_id)?.repository_window_id ?? '')
  return tabs.filter((tab) => tab.role === 'worker' && !tab.session_id && !tab.dispatched_issue_number).length
}
