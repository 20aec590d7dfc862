import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { Providers } from '@main/integrations'
import { findTab } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { Issue, TrackerParams } from '@shared/issues'
import type { PrDetails } from '@shared/pull-requests'
import type { CallingTab } from './calling-tab'

interface Needs {
  connection: DatabaseConnection
  providers: Pick<Providers, 'withSourceControl'>
  tab: Pick<CallingTab, 'statusName'>
  /** Calls another method for the same agent. */
  call(method: string, args: object): Promise<unknown>
}

/**
 * A merged pull request can close more issues than the one that its agent moves by itself. Answers which of them could not
 * be moved, and why. Never rejects, since the merge is done.
 */
export async function finishOtherIssues(needs: Needs, params: TrackerParams, pr: PrDetails): Promise<string[]> {
  const { connection, providers, tab, call } = needs
  const status = tab.statusName(params, 'done') ?? 'Done'
  const dispatched = Number(findTab(connection, params.tab_id ?? '')?.dispatched_issue_number)
  const failures: string[] = []

  async function finish(issue_number: number) {
    // Fails for an issue that is not on the board.
    const issue = (await call('getIssue', { issue_number }).catch(() => undefined)) as Issue | undefined
    if (!issue || issue.isAssignedToOther || issue.status === status) return
    const body = `PR #${pr.number} merged successfully. Issue moved to ${status}.`
    await call('completeSubtaskReview', { issue_number, body, status })
  }

  try {
    const { issueNumber, closedIssues = [] } = await providers.withSourceControl(params, (_, prs) => prs.issueOf(pr))
    const others = new Set(closedIssues)
    others.delete(dispatched || (issueNumber ?? 0))
    for (const issue of others) {
      await finish(issue).catch((error) => {
        logger.error('mcp', 'mergePr', `Issue ${issue} could not be finished`, error)
        failures.push(`It also closes issue ${issue}, which could not be moved to ${status}: ${errorMessageOf(error)}`)
      })
    }
  } catch (error) {
    logger.error('mcp', 'mergePr', `The issues of pull request #${pr.number} could not be found`, error)
  }
  return failures
}
