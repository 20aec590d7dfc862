import { logger } from '@main/core/logging/logger'
import type { IssueTrackerProvider } from '../contracts/issue-tracker'
import { equalsIgnoringCase, meansNotDone } from '../contracts/remote-tracker-rules'
import type { IssuePullRequests } from '../issue-pull-requests/issue-pull-requests'
import { moveIssue } from './move-issue'
import { afterwards } from './partly-done-error'

interface FinishedWork {
  issueNumber: number
  prTitle: string
  prHead: string
  prBaseBranch: string
  prBody: string
  /** "{{pr_number}}" stands for the number of the new pull request. */
  handoffBody: string
  targetStatus: string
}

/**
 * Opens the pull request for an issue, posts the hand-off comment and changes the issue's status. After a failure it can
 * be repeated, and takes the remaining steps.
 */
export async function submitWork(
  tracker: IssueTrackerProvider,
  pullRequests: IssuePullRequests,
  work: FinishedWork,
): Promise<{ prNumber: number; prUrl: string }> {
  const { issueNumber, targetStatus } = work
  const log = (step: string) => logger.info('composites', 'submitWork', step, { issueNumber })

  log('creating PR')
  const { prTitle: title, prHead: head, prBaseBranch: base, prBody: body } = work
  const pr = await pullRequests.createOrFind({ title, head, base, body }, issueNumber)
  await afterwards(`Pull request #${pr.number} was opened`, async () => {
    const comment = work.handoffBody.replaceAll('{{pr_number}}', `${pr.number}`)
    if (pr.isNew || !(await hasComment(tracker, issueNumber, comment))) {
      log('posting handoff comment')
      await tracker.postIssueComment(issueNumber, comment)
    }
    log('setting issue status')
    await moveIssue(tracker, issueNumber, targetStatus)
  })
  log('submit complete')
  return { prNumber: pr.number, prUrl: pr.url }
}

/** Compares letters and digits only, because Jira and Linear store a comment in a form of their own. */
async function hasComment(tracker: IssueTrackerProvider, issueNumber: number, text: string): Promise<boolean> {
  const lettersOf = (markdown: string) => markdown.replace(/[^\p{L}\p{N}]+/gu, '')
  const comments = await tracker.listIssueComments(issueNumber)
  return comments.some(({ body }) => lettersOf(body) === lettersOf(text))
}

/**
 * Ends the review of an epic's sub-issue. The comment is posted first, then the issue is closed and moved. After a failure
 * it can be repeated. Answers the status that the issue has in the end.
 */
export async function completeSubtaskReview(
  tracker: IssueTrackerProvider,
  review: { issueNumber: number; commentBody: string; targetStatus: string },
): Promise<string> {
  const { issueNumber, commentBody, targetStatus } = review
  logger.info('composites', 'completeSubtaskReview', 'completing review', { issueNumber, targetStatus })
  if (!(await hasComment(tracker, issueNumber, commentBody))) await tracker.postIssueComment(issueNumber, commentBody)
  const posted = `The comment on issue ${issueNumber} was posted`
  const closedAs = await afterwards(posted, () => tracker.closeIssue(issueNumber, 'completed', targetStatus))
  if (closedAs === undefined) {
    await afterwards(`${posted} and the issue closed`, () => moveIssue(tracker, issueNumber, targetStatus))
    return targetStatus
  }
  // Somebody has chosen "Won't Do" on purpose, while "Resolved" may be a step on the way to "Closed".
  if (equalsIgnoringCase(closedAs, targetStatus) || meansNotDone(closedAs)) return closedAs
  const { [issueNumber]: move } = await tracker.setIssueStatus([{ issueNumber, status: targetStatus }])
  if (move?.success) return targetStatus
  logger.warn('composites', 'completeSubtaskReview', `Issue ${issueNumber} stays in "${closedAs}": ${move?.error}`)
  return closedAs
}
