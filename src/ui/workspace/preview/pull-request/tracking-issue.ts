import type { AgentTab } from '@ui/project'

/** The issue that a tab's pull request works on: the dispatched one, the last created one, or the one that it is for. */
export function trackingIssueOf(tab: AgentTab): number | undefined {
  const { dispatchedIssueNumber = '', lastCreatedIssue, pullRequest } = tab
  const known = Number.parseInt(dispatchedIssueNumber, 10) || lastCreatedIssue?.number
  return known || pullRequest?.details?.issueNumber
}
