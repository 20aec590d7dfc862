import { logger } from '@main/core/logging/logger'
import { unlessAborted } from '@main/core/waiting'
import {
  claimIssues,
  completeEpicIfReady,
  completeSubtaskReview,
  findEpicOf,
  type IssueTrackerProvider,
} from '@main/integrations'
import { findTab, listHeldIssues } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import { createCallingSession } from './calling-session'
import type { Caller, CallingTab } from './calling-tab'
import { describeOtherIssue } from './hand-in-checks'
import type { InternalNeeds } from './internal-method'
import type { TrackerMethod } from './issue-methods'

const OBSTACLES_TIMEOUT_MS = 10_000

interface ConditionalChanges extends Caller {
  items: { issue_number: number; expected_status: string; new_status: string }[]
}

interface Labelling extends Caller {
  issue_number: number
  labels?: string[]
  dispatch?: boolean
}

interface Review extends Caller {
  issue_number: number
  body: string
  status: string
  end_session?: boolean
  status_message?: string
}

export interface StatusNeeds extends Pick<InternalNeeds, 'connection' | 'presentRuns' | 'agents'> {
  /** What keeps agents from taking an issue that is about to be queued, in sentences; empty when nothing is known to. */
  findObstacles(projectId: string, issueNumber: number): Promise<string[]>
}

/** The methods that move or label an issue. They notify the windows and keep the issue's epic up to date. */
export function createStatusMethods(tab: CallingTab, needs: StatusNeeds): Record<string, TrackerMethod> {
  /** Hands an epic to the user when its last sub-issue was closed. The issue itself is closed whatever happens here. */
  async function completeEpicOf(tracker: IssueTrackerProvider, issueNumber: number, caller: Caller): Promise<void> {
    try {
      const status = tab.statusName(caller, 'human_review')
      if (!status) return
      const epic = (await findEpicOf(tracker, await tracker.getIssue(issueNumber)))?.number
      if (!epic) return
      const { completed } = await tab.withSourceControl(caller, (_, pullRequests) =>
        completeEpicIfReady(tracker, pullRequests, epic, status, {
          doneStatus: tab.statusName(caller, 'done'),
          heldIssues: listHeldIssues(needs.connection, caller.repository_window_id ?? ''),
        }),
      )
      if (!completed) return
      tab.announceMoves(caller, [{ issueNumber: epic, newStatus: status }])
      // Linear moves an epic when its draft becomes ready for review, and closes it with its last sub-issue.
      tab.keepHandedIn(caller, epic, status, 'done')
    } catch (error) {
      logger.error('composites', 'completeEpic', `epic completion check failed after issue ${issueNumber}`, error)
    }
  }

  /** Work on an epic has begun once the first of its sub-issues is taken. */
  async function startEpicOf(tracker: IssueTrackerProvider, issueNumber: number, caller: Caller): Promise<void> {
    try {
      const status = tab.statusName(caller, 'in_progress')
      const parent = await findEpicOf(tracker, await tracker.getIssue(issueNumber))
      if (!parent || !status || parent.status !== tab.statusName(caller, 'ready') || parent.isAssignedToOther) return
      const epic = parent.number
      const { [epic]: result } = await tracker.setIssueStatus([{ issueNumber: epic, status }])
      if (!result?.success) throw new Error(result?.error)
      tab.announceMoves(caller, [{ issueNumber: epic, newStatus: status }])
    } catch (error) {
      logger.error('composites', 'epicPromotion', 'epic promotion failed', error)
    }
  }

  /** The issue can be queued even when the tracker cannot tell, or not soon, as with a large board or at its rate limit. */
  async function findObstacles(issueNumber: number, { repository_window_id = '', tab_id = '' }: Caller) {
    // An agent that hands its own issue on moves it after this call.
    if (findTab(needs.connection, tab_id)?.dispatched_issue_number === `${issueNumber}`) return []
    const search = needs.findObstacles(repository_window_id, issueNumber)
    return unlessAborted(AbortSignal.timeout(OBSTACLES_TIMEOUT_MS), search).catch((error) => {
      logger.warn(
        'mcp',
        'addLabel',
        `What keeps agents from issue ${issueNumber} is not known: ${errorMessageOf(error)}`,
      )
      return []
    })
  }

  return {
    async checkAndSetStatus(tracker, { items, ...caller }: ConditionalChanges) {
      const { results, moved } = await claimIssues(tracker, items)
      tab.announceMoves(caller, moved)
      for (const { issueNumber, newStatus } of moved) {
        if (newStatus === tab.statusName(caller, 'in_progress')) await startEpicOf(tracker, issueNumber, caller)
      }
      return results
    },

    async addLabel(tracker, { issue_number, labels = [], dispatch, ...caller }: Labelling) {
      const added = dispatch ? [tab.dispatchLabel(caller)] : labels
      // Asked first, since an agent may take the issue as soon as it has the label.
      const obstacles = dispatch ? await findObstacles(issue_number, caller) : []
      await tracker.addLabel(issue_number, added)
      tab.announceLabels(caller, issue_number, added)
      return obstacles.length > 0 ? { ok: true, note: obstacles.join(' ') } : undefined
    },

    async closeIssue(tracker, { issue_number, reason, ...caller }: Caller & { issue_number: number; reason?: string }) {
      await tracker.closeIssue(
        issue_number,
        reason,
        reason === 'not_planned' ? undefined : tab.statusName(caller, 'done'),
      )
      await completeEpicOf(tracker, issue_number, caller)
    },

    async completeSubtaskReview(tracker, { issue_number, body, status, end_session, ...caller }: Review) {
      const mistake = end_session && describeOtherIssue(needs.connection, caller, issue_number)
      if (mistake) return { __mcpToolError: mistake }
      const session = end_session && caller.tab_id ? createCallingSession(needs, caller.tab_id, caller) : undefined
      try {
        const review = { issueNumber: issue_number, commentBody: body, targetStatus: status }
        const newStatus = await completeSubtaskReview(tracker, review)
        tab.announceMoves(caller, [{ issueNumber: issue_number, newStatus }])
      } finally {
        // A wrong status is noticed only after the issue was closed, and nothing later would look at its epic.
        await completeEpicOf(tracker, issue_number, caller)
      }
      session?.end(caller.status_message)
      return { ok: true }
    },
  }
}
