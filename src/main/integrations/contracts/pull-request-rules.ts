import type { PrListItem } from '@shared/pull-requests'

/** Keeps all of them when there is no pattern. */
export function filterByHead(prs: PrListItem[], pattern?: string): PrListItem[] {
  return pattern ? prs.filter(({ head }) => matchesBranchPattern(head, pattern)) : prs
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

/**
 * The findings of reviewer agents, which the review command has begin with these words. Agents use the user's account, so the
 * mark, which hosts do not show, tells their comments from the user's.
 */
const FINDING = /^\W*(Blocking|Suggestion)\b/
const MARK = '<!-- finding -->'

export const markFinding = (comment: string) => (FINDING.test(comment) ? `${comment}\n\n${MARK}` : comment)

/** Whether an agent's finding need not hold up a merge: a suggestion, or what was wrong with an earlier commit. */
export function isSettledFinding(comment: string, isOnLatestCommit: boolean): boolean {
  const [, kind] = FINDING.exec(comment) ?? []
  return comment.includes(MARK) && (kind === 'Suggestion' || !isOnLatestCommit)
}
