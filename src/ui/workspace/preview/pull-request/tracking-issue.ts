import { type AgentTab, hasOwnPr } from '@ui/project'

/**
 * The issue that a tab's pull request works on. Unless Ivra has stored it, that is the dispatched one, the last created
 * one, or the one that the pull request names. Only the last counts for a pull request that is not the tab's own.
 */
export function trackingIssueOf(tab: AgentTab): number | undefined {
  const { dispatchedIssueNumber = '', lastCreatedIssue, pullRequest } = tab
  const { issueNumber, isIssueStored, closedIssues } = pullRequest?.details ?? {}
  const dispatched = Number.parseInt(dispatchedIssueNumber, 10)
  // After a merge, the tab can go on to a pull request for another issue than the dispatched one, and still name that one.
  const isForCreated = issueNumber === lastCreatedIssue?.number
  if ((isIssueStored || hasOwnPr(tab) === false) && (isForCreated || !closedIssues?.includes(dispatched)))
    return issueNumber
  return dispatched || lastCreatedIssue?.number || issueNumber
}
