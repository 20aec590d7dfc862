import { expect, it } from 'vitest'
import { findNaming, type IssueNaming, issueNamedBy, withIssueLine } from './issue-naming'

const inRepository = { prefix: 'ISSUE', isInRepository: true }
const elsewhere = { prefix: 'ISSUE', isInRepository: false }
const jira = { prefix: 'P.OJ', isInRepository: false }

it.each<{ naming: IssueNaming; head?: string; body?: string; issue?: number }>([
  { naming: inRepository, body: 'Fixes   #12.', issue: 12 },
  { naming: inRepository, body: 'Closes issue-12', issue: 12 },
  { naming: inRepository, body: 'Skip files that do not exist\n\nCloses #12', issue: 12 },
  { naming: inRepository, body: 'encloses #12, see #12, closes PROJ-12', issue: undefined },
  { naming: inRepository, body: '<!-- Such as\n"Closes #123" -->\nNot `fixes #4`, but fixes #12', issue: 12 },
  { naming: elsewhere, body: 'Closes #12', issue: undefined },
  { naming: elsewhere, body: 'Closes #12\n\nIvra-Issue: ISSUE-3', issue: 3 },
  { naming: elsewhere, head: 'task/ISSUE-12-door', issue: 12 },
  { naming: elsewhere, head: 'fix/issue-12', issue: undefined },
  { naming: { ...inRepository, formerLocalIssues: new Map([[12, 'Door']]) }, head: 'ISSUE-12-door', issue: undefined },
  { naming: { ...inRepository, formerLocalIssues: new Map([[12, 'Door']]) }, head: 'ISSUE-12-window', issue: 12 },
  { naming: { ...jira, formerLocalIssues: new Map([[7, 'Door']]) }, head: 'P.OJ-7-door', issue: 7 },
  { naming: jira, body: 'Closes #1, resolves P.OJ-7', issue: 7 },
  { naming: jira, body: "Doesn't fix P.OJ-7 and does not fully resolve P.OJ-8, but closes P.OJ-9", issue: 9 },
  { naming: jira, head: 'jane/p.oj-7_fix', issue: undefined },
  { naming: jira, head: 'jane/p.oj-7-fix', issue: 7 },
  { naming: jira, head: 'PROJ-7', issue: undefined },
])('with $naming, the branch "$head" with the text "$body" names issue $issue', ({ naming, head, body, issue }) => {
  expect(issueNamedBy({ head: head ?? 'patch', body: body ?? '' }, naming)).toBe(issue)
})

it('prefers a branch that names the issue to a text, except for the branch of another tracker', () => {
  const [text, branch] = [
    { head: 'a', body: 'Closes #1' },
    { head: 'ISSUE-1-door', body: '' },
  ]
  expect(findNaming([text, branch], inRepository, 1)).toBe(branch)
  expect(findNaming([{ ...branch, body: 'Ivra-Issue: ISSUE-1' }, text], inRepository, 1)).toBe(text)
  expect(findNaming([{ head: 'ISSUE-12-door', body: 'Closes #12' }], inRepository, 1)).toBeUndefined()
})

it.each<[string, IssueNaming, string]>([
  ['Better', inRepository, 'Better\n\nCloses #1'],
  ['Better\n\nFixes #1', inRepository, 'Better\n\nFixes #1'],
  ['', elsewhere, 'Ivra-Issue: ISSUE-1'],
  // The host would close its own issue 1.
  ['Better\n\nCloses #1', elsewhere, 'Better\n\nCloses ISSUE-1'],
  ['This fixed: #1 and closes #12', jira, 'This fixed: P.OJ-1 and closes #12'],
])('connects the text %j with issue 1 where %j holds', (body, naming, connected) => {
  expect(withIssueLine(body, naming, 1)).toBe(connected)
})
