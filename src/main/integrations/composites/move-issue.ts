import type { IssueTrackerProvider } from '../contracts/issue-tracker'

/** Fails unless the issue has the status in the end. */
export async function moveIssue(tracker: IssueTrackerProvider, issueNumber: number, status: string): Promise<void> {
  const { [issueNumber]: result } = await tracker.setIssueStatus([{ issueNumber, status }])
  if (result?.success) return
  // Closing an issue may have moved it already.
  const issue = await tracker.getIssue(issueNumber)
  if (issue.status.toLowerCase() === status.toLowerCase()) return
  throw new Error(result?.error || `Issue ${issueNumber} could not be moved to "${status}"`)
}
