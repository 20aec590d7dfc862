import { issuesInBranch } from '@shared/issue-branch'
import type { PrListItem } from '@shared/pull-requests'
import { slugifyBranchPart } from '@shared/slugify'

/** The form in which pull requests name the issues of a project's tracker. */
export interface IssueNaming {
  /** "PROJ" for issues such as PROJ-12, or "ISSUE" where the tracker gives numbers only. */
  prefix: string
  /** The issues live in the repository of the pull requests, whose host therefore understands "Closes #12". */
  isInRepository: boolean
  /**
   * The titles of the local issues of a project that has another tracker by now. Only the title in a branch's name tells it
   * from one for the present tracker's issue of the same number.
   */
  formerLocalIssues?: Map<number, string>
}

type PullRequestText = Pick<PrListItem, 'head' | 'body'>

/** Every word that closes an issue on one of the hosts. */
const CLOSING_WORD = '\\b(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?):?\\s+'
const IVRA_LINE = 'Ivra-Issue:'

/** The line that connects a pull request with an issue. Hosts ignore the second form. */
export function issueLine({ prefix, isInRepository }: IssueNaming, issue: number | string): string {
  return isInRepository ? `Closes #${issue}` : `${IVRA_LINE} ${prefix}-${issue}`
}

/** The text with the line that connects it with the issue. */
export function withIssueLine(body: string, naming: IssueNaming, issue: number): string {
  const safe = withIssueKey(body, naming, issue)
  if (issuesInText(safe, naming).includes(issue)) return safe
  return [safe.trimEnd(), issueLine(naming, issue)].filter(Boolean).join('\n\n')
}

/** Agents write "Closes #12" out of habit, which can close another issue: the host's own number 12. */
export function withIssueKey(body: string, { prefix, isInRepository }: IssueNaming, issue: number): string {
  if (isInRepository) return body
  const closesNumber = new RegExp(`(${CLOSING_WORD})#${issue}\\b`, 'gi')
  return body.replace(closesNumber, (_, word) => `${word}${prefix}-${issue}`)
}

/**
 * After "This does not fix PROJ-12", the issue is still to be done. Only within a line: "Skip files that do not exist" often
 * stands right before "Closes #12".
 */
const NOT_NEGATED = "(?<!(?:not|n['’]t) +(?:\\w+ +)?)"

/** Hosts follow no mention in them, and templates of pull requests explain with examples such as "Closes #123". */
const COMMENTS_AND_CODE = /<!--.*?-->|```.*?```|`[^`\n]*`/gs

/** The issues that a text closes or names in a line of Ivra's. */
export function issuesInText(body: string, { prefix, isInRepository }: IssueNaming): number[] {
  const key = `${literal(prefix)}-`
  const closing = NOT_NEGATED + CLOSING_WORD
  const mention = isInRepository ? `${closing}(?:#|${key})` : `(?:${closing}|${IVRA_LINE}\\s*)${key}`
  return numbersIn(body.replace(COMMENTS_AND_CODE, ' '), new RegExp(`${mention}(\\d+)\\b`, 'gi'))
}

/** The issue that a pull request names, in its text or else in its branch. */
export function issueNamedBy({ head, body }: PullRequestText, naming: IssueNaming): number | undefined {
  return issuesInText(body, naming)[0] ?? issuesOfBranch(head, naming)[0]
}

/** The first pull request whose branch names the issue, or else the first whose text does. */
export function findNaming<P extends PullRequestText>(prs: P[], naming: IssueNaming, issue: number): P | undefined {
  return (
    prs.find((pr) => issuesOfBranch(pr.head, naming).includes(issue) && !namesOtherTracker(pr, naming)) ??
    prs.find((pr) => issuesInText(pr.body, naming).includes(issue))
  )
}

/** Someone else's Ivra may keep issues of its own for the same repository, with the same numbers. */
function namesOtherTracker({ body }: PullRequestText, { isInRepository }: IssueNaming): boolean {
  return isInRepository && body.includes(IVRA_LINE)
}

function issuesOfBranch(branch: string, { prefix, formerLocalIssues }: IssueNaming): number[] {
  return issuesInBranch(branch, prefix).filter((issue) => {
    // Work branches hold 40 characters of the title, and none of one in Japanese.
    const title = slugifyBranchPart(formerLocalIssues?.get(issue) ?? '', 40)
    return !title || !branch.includes(`ISSUE-${issue}-${title}`)
  })
}

const numbersIn = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, number]) => Number(number))

const literal = (text: string) => text.replace(/\W/g, '\\$&')
