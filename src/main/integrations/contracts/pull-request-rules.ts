import type { PrListItem, PullRequestRef } from '@shared/pull-requests'

/**
 * The pull request that works on an issue: the first whose branch names it, or else the first whose text closes it.
 * Takes the open ones in the host's order and reads no further than it has to.
 */
export async function findPrOfIssue<P extends { head: string; body: string }>(
  openPrs: Iterable<P> | AsyncIterable<P>,
  issueNumber: number,
  projectKey?: string,
): Promise<P | undefined> {
  const key = projectKey && `${projectKey.replace(/\W/g, '\\$&')}-${issueNumber}`
  const inBranch = key ? new RegExp(`${key}\\b`, 'i') : undefined
  const inBody = new RegExp(`\\b(closes|fixes|resolves)\\s+(#${issueNumber}${key ? `|${key}` : ''})\\b`, 'i')

  // A pull request that the user has opened names its issue only like this, until it gets a description.
  const taskBranch = new RegExp(`(^|/)task/ISSUE-${issueNumber}(-|$)`)

  let closing: P | undefined
  let onTaskBranch: P | undefined
  for await (const pr of openPrs) {
    if (inBranch?.test(pr.head)) return pr
    if (!closing && inBody.test(pr.body)) closing = pr
    if (!onTaskBranch && taskBranch.test(pr.head)) onTaskBranch = pr
  }
  return closing ?? onTaskBranch
}

/** `findPrOfIssue`, with the answer of `findPrForIssue`. */
export async function findPrRefOfIssue(
  openPrs: Iterable<PrListItem> | AsyncIterable<PrListItem>,
  issueNumber: number,
  projectKey?: string,
): Promise<PullRequestRef | null> {
  const pr = await findPrOfIssue(openPrs, issueNumber, projectKey)
  return pr ? { prNumber: pr.number, headRefName: pr.head, url: pr.url } : null
}

/** Keeps all of them when there is no pattern. */
export function filterByHead(prs: PrListItem[], pattern?: string): PrListItem[] {
  return pattern ? prs.filter(({ head }) => matchesBranchPattern(head, pattern)) : prs
}

/** The first issue that the text of a pull request says it closes, for trackers whose keys are numbers. */
export function closedIssueOf(body: string): number | null {
  const issue = /\b(?:closes|fixes|resolves)\s+#(\d+)/i.exec(body)?.[1]
  return issue ? Number(issue) : null
}

/** Compares a whole branch name with a pattern in which "*" stands for any text. */
export function matchesBranchPattern(branch: string, pattern: string): boolean {
  const [start = '', ...middle] = pattern.split('*')
  const end = middle.pop()
  if (end === undefined) return branch === pattern
  if (!branch.startsWith(start)) return false

  let position = start.length
  for (const part of middle) {
    const found = branch.indexOf(part, position)
    if (found < 0) return false
    position = found + part.length
  }
  return branch.length - end.length >= position && branch.endsWith(end)
}
