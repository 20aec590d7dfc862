import type { IssueTrackerProvider, StatusChange } from '../contracts/issue-tracker'

interface Claim {
  issue_number: number
  expected_status: string
  new_status: string
}

/** Returns the tracker's results, and the list of the issues that did move. */
export async function moveIssues(tracker: IssueTrackerProvider, changes: StatusChange[]) {
  const results = await tracker.setIssueStatus(changes)
  const moved = changes
    .filter(({ issueNumber }) => results[issueNumber]?.success)
    .map(({ issueNumber, status }) => ({ issueNumber, newStatus: status }))
  return { results, moved }
}

/** Like `moveIssues`, but moves an issue only while it still has the expected status. */
export async function claimIssues(tracker: IssueTrackerProvider, claims: Claim[]) {
  const changes = claims.map(({ issue_number, expected_status, new_status }) => ({
    issueNumber: issue_number,
    expectedStatus: expected_status,
    newStatus: new_status,
  }))
  const results = await tracker.checkAndSetStatus(changes)
  const moved = changes
    .filter(({ issueNumber }) => results[issueNumber]?.updated)
    .map(({ issueNumber, newStatus }) => ({ issueNumber, newStatus }))
  return { results, moved }
}
