import type { DatabaseConnection } from '@main/core/database/connection'
import { finalizeEpic, quickCreateIssue } from '@main/integrations'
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

/** What takes several calls of the tracker. */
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
      const blockers: { number: number; state: string }[] = []
      for (const number of await tracker.getBlockerNumbers(issue_number)) {
        const { state } = await tracker.getIssue(number)
        if (state !== 'CLOSED') blockers.push({ number, state })
      }
      return { blocked: blockers.length > 0, blockers }
    },
  }
}

/** The worker tabs beside the calling one that could take an issue at once. */
function countIdleWorkers(connection: DatabaseConnection, { tab_id = '' }: Caller): number {
  const found = connection.queryOne<{ count: number }>(
    `SELECT count(*) AS count
     FROM repository_window_tab AS tab
     JOIN repository_window_tab_role AS role ON role.id = tab.repository_window_tab_role_id
     WHERE role.name = 'worker' AND coalesce(tab.session_id, '') = '' AND coalesce(tab.dispatched_issue_number, '') = ''
       AND tab.repository_window_id = (SELECT repository_window_id FROM repository_window_tab WHERE id = ?)`,
    tab_id,
  )
  return found?.count ?? 0
}
