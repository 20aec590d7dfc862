import type { DatabaseConnection } from '@main/core/database/connection'
import type { BroadcastIvraEvent } from '@main/core/events/tab-events'
import { logger } from '@main/core/logging/logger'
import type { BoardItem, TrackerParams } from '@shared/issues'
import type { WindowBridge } from '@shared/window-bridge/members'
import { claimIssues, moveIssues } from '../composites/move-issues'
import { IssueNotFoundError, type IssueTrackerProvider } from '../contracts/issue-tracker'
import { upsertIvraIssues } from '../issue-registry/issue-registry'
import { MissingAccountError } from '../providers/accounts'
import type { Providers } from '../providers/bootstrap-providers'
import type { PullRequestRequests } from './pull-request-requests'

export interface IssueRequestNeeds {
  connection: DatabaseConnection
  providers: Pick<Providers, 'withTracker'>
  broadcastIvraEvent: BroadcastIvraEvent
}

export function answerIssueRequests(needs: IssueRequestNeeds): Omit<WindowBridge['tracker'], PullRequestRequests> {
  const { connection, providers, broadcastIvraEvent } = needs

  const ask =
    <P extends TrackerParams, R>(answer: (tracker: IssueTrackerProvider, params: P) => Promise<R>) =>
    async (params: P) =>
      providers.withTracker(params, (tracker) => answer(tracker, params))

  /** The other windows of the project move their cards too. */
  const announce = (projectId: string | undefined, items: { issueNumber: number; newStatus: string }[]) => {
    if (items.length > 0) broadcastIvraEvent('', 'ivra.v1.issueStatusChanged', { items }, projectId)
  }

  /** Registers the board's issues for the usage reports. */
  const remember = (items: BoardItem[], { repository_window_id, provider }: TrackerParams) => {
    if (!repository_window_id || !provider) return
    try {
      upsertIvraIssues(connection, items, repository_window_id, provider)
    } catch (error) {
      logger.warn('ivra-issue', 'batch-upsert', `Failed: ${(error as Error).message}`)
    }
  }

  return {
    async listBoardItems(params) {
      try {
        const items = await providers.withTracker(params, (tracker) =>
          tracker.getBoardItems(params.board_statuses ?? []),
        )
        remember(items, params)
        return items
      } catch (error) {
        // Nobody has signed in to the tracker so far.
        if (error instanceof MissingAccountError) return []
        throw error
      }
    },

    /** With and without the tracker's label, like the rest of the board. */
    async getDoneItems({ label: _, limit, offset, ...params }) {
      if (params.provider !== 'local') return []
      return providers.withTracker(params, async (tracker) => (await tracker.getDoneItems?.(limit, offset)) ?? [])
    },

    getIssue: ask(async (tracker, { issueNumber }) => {
      try {
        return await tracker.getIssue(issueNumber)
      } catch (error) {
        if (!(error instanceof IssueNotFoundError)) throw error
        // Only an error's message reaches the window, so the kind and number are encoded in it.
        throw new Error(`__ISSUE_NOT_FOUND__:${error.issueNumber}:${error.message}`)
      }
    }),

    getOpenBlockers: ask((tracker, { issueNumber }) => tracker.getOpenBlockers(issueNumber)),
    getBlockerNumbers: ask((tracker, { issueNumber }) => tracker.getBlockerNumbers(issueNumber)),
    reorderIssue: ask((tracker, { issueNumber, rankBefore, rankAfter }) =>
      tracker.reorderIssue(issueNumber, rankBefore, rankAfter),
    ),
    listIssueComments: ask((tracker, { issueNumber }) => tracker.listIssueComments(issueNumber)),
    postIssueComment: ask((tracker, { issue_number, body }) => tracker.postIssueComment(issue_number, body)),
    addLabel: ask((tracker, { issue_number, labels }) => tracker.addLabel(issue_number, labels)),
    removeLabel: ask((tracker, { issue_number, labels }) => tracker.removeLabel(issue_number, labels)),

    setIssueStatus: ask(async (tracker, { items, repository_window_id }) => {
      const changes = items.map(({ issue_number, ...change }) => ({ issueNumber: issue_number, ...change }))
      const { results, moved } = await moveIssues(tracker, changes)
      announce(repository_window_id, moved)
      return results
    }),

    checkAndSetStatus: ask(async (tracker, { items, repository_window_id }) => {
      const { results, moved } = await claimIssues(tracker, items)
      announce(repository_window_id, moved)
      return results
    }),
  }
}
