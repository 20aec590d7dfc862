import type { TrackerParams } from '@shared/issues'
import type { AgentTab } from '@ui/project'

/** The issue that a tab's pull request works on: the dispatched one, the last created one, or the one that it closes. */
export function trackingIssueOf(tab: AgentTab, tracker: TrackerParams | null): number | undefined {
  const { dispatchedIssueNumber = '', lastCreatedIssue, pullRequest } = tab
  const known = Number.parseInt(dispatchedIssueNumber, 10) || lastCreatedIssue?.number
  return known || issueNumberFromPrBody(pullRequest?.details?.body ?? '', tracker)
}

/** A key of another tracker, such as "PROJ-7" on a GitHub board, does not name this board's issue 7. */
export function issueNumberFromPrBody(body: string, tracker: TrackerParams | null): number | undefined {
  const isNumbered = tracker?.provider === 'github' || tracker?.provider === 'local'
  const ownPrefix = (isNumbered ? 'ISSUE' : tracker?.project_key || tracker?.team_key)?.toUpperCase()
  for (const [, prefix, number] of body.matchAll(/\b(?:closes|fixes|resolves)\s+(?:#|([a-z]\w*)-)?(\d+)/gi)) {
    if (!prefix || prefix.toUpperCase() === ownPrefix) return Number(number)
  }
  return undefined
}
