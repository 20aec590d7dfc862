import type { IssueTrackerProvider, StatusChange } from '../contracts/issue-tracker'

interface Claim {
  issue_number: number
  expected_status: string
  new_status: string
}

/** Moves issues, and tells beside the tracker's answer which of them have really moved. */
export async function moveIssues(tracker: IssueTrackerProvider, changes: StatusChange[]) {
  const results = await tracker.setIssueStatus(changes)
  const moved = changes
    .filter(({ issueNumber }) => results[issueNumber]?.success)
    .map(({ issueNumber, status }) => ({ issueNumber, newStatus: status }))
  return { results, moved }
}

/** The same for issues that nobody else may have moved in the meantime. */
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
