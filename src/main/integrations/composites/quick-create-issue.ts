import type { CreatedIssue } from '@shared/issues'
import type { IssueTrackerProvider, NewIssueOptions } from '../contracts/issue-tracker'
import { afterCreating } from './partly-done-error'
import { type PlannedSprint, planForActiveSprint, type SprintBoard } from './sprints'

interface NewIssue extends Pick<NewIssueOptions, 'assignees' | 'issuetype' | 'status' | 'parentId'> {
  title: string
  body: string
}

/** Creates an issue and plans it for the active sprint of a project that has sprints. */
export async function quickCreateIssue(
  tracker: IssueTrackerProvider,
  { title, body, ...options }: NewIssue,
  sprints?: SprintBoard,
): Promise<CreatedIssue & { sprint?: PlannedSprint }> {
  const issue = await tracker.createIssue(title, body, options)
  if (!sprints) return issue
  const sprint = await afterCreating(issue, () =>
    planForActiveSprint(tracker, sprints, [`${sprints.projectKey}-${issue.number}`]),
  )
  return { ...issue, sprint }
}
