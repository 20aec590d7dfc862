import type { IssuePullRequests, PrFilter, SourceControlProvider } from '@main/integrations'
import type { PrReviewEvent } from '@shared/pull-requests'

/** Each names the arguments it takes; they have been checked against the tool table. */
type SourceControlMethod = (
  sourceControl: SourceControlProvider,
  params: never,
  pullRequests: IssuePullRequests,
) => Promise<unknown>

interface OnePr {
  pr_number: number
}

interface PrText {
  title: string
  body: string
}

interface NewPr extends PrText {
  head: string
  base: string
  draft?: boolean
  issue_number?: number
}

interface LineComment extends OnePr {
  commit_sha: string
  path: string
  line: number
  start_line?: number
  body: string
}

export const sourceControlMethods: Record<string, SourceControlMethod> = {
  findPrForIssue: (_, { issue_number }: { issue_number: number }, pullRequests) => pullRequests.find(issue_number),
  getPrDetails: (sourceControl, { pr_number }: OnePr) => sourceControl.getPrDetails(pr_number),
  getPrDiff: (sourceControl, { pr_number }: OnePr) => sourceControl.getPrDiff(pr_number),
  listPrs: (sourceControl, { state = 'open', base, head }: PrFilter) =>
    sourceControl.listPrs({ state, base, head, marksOutsiders: true }),
  listPrComments: (sourceControl, { pr_number }: OnePr) => sourceControl.listPrComments(pr_number),
  listAvailablePrReviewers: (sourceControl) => sourceControl.listReviewers(),

  createPr: (_, { issue_number, title, head, base, body, draft }: NewPr, pullRequests) =>
    pullRequests.create({ title, head, base, body, draft }, issue_number),
  editPr: (_, { pr_number, title, body }: OnePr & Partial<PrText>, pullRequests) =>
    pullRequests.edit(pr_number, { title, body }),
  markPrReady: (sourceControl, { pr_number }: OnePr) => sourceControl.markPrReady(pr_number),
  postPrReviewComment: (sourceControl, { pr_number, commit_sha, path, line, start_line, body }: LineComment) =>
    sourceControl.postPrReviewComment({
      prNumber: pr_number,
      commitSha: commit_sha,
      path,
      line,
      startLine: start_line,
      body,
    }),
  submitPrReview: (sourceControl, { pr_number, event, body }: OnePr & { event: PrReviewEvent; body: string }) =>
    sourceControl.submitPrReview(pr_number, event, body),
}
