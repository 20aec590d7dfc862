import type { CreatedPullRequest } from '@shared/pull-requests'

// `base` is the ref that the pull request goes into, such as "origin/main".

export function createPrDescriptionPrompt(
  { issueKey, issueNumber, prNumber }: CreatedPullRequest,
  base: string,
): string {
  return [
    `Update the body of tracking issue ${issueKey} (#${issueNumber}) and the description of PR #${prNumber}.`,
    `Run git diff ${base}...HEAD to review the changes.`,
    'Call edit_issue to set the issue body with ## Summary, ## Changes, ## Test Plan sections.',
    `Call edit_pr with pr_number = ${prNumber} to update the PR title (conventional commit format prefixed with issue key, unless the project's CI checks titles and demands another form) and description.`,
  ].join('\n')
}

export function updatePrDescriptionPrompt(prNumber: number, base: string): string {
  return [
    `Update PR #${prNumber} description.`,
    `Run git diff ${base}...HEAD to review the changes.`,
    `Call edit_pr with pr_number = ${prNumber} to update the PR title and description.`,
  ].join('\n')
}
