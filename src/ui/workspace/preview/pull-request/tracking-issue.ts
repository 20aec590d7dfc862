import type { AgentTab } from '@ui/project'

/**
 * The issue that a tab's pull request works on. Unless Ivra has stored it, that is the dispatched one, the last created
 * one, or the one that the pull request names.
 */
export function trackingIssueOf(tab: AgentTab): number | undefined {
  const { dispatchedIssueNumber = '', lastCreatedIssue, pullRequest } = tab
  const { issueNumber, isIssueStored } = pullRequest?.details ?? {}
  // After a merge, the tab can go on to a pull request for another issue than the dispatched one.
  if (isIssueStored) return issueNumber
  return Number.parseInt(dispatchedIssueNumber, 10) || lastCreatedIssue?.number || issueNumber
}
