import { expect, it } from 'vitest'
import type { TrackerParams } from './issues'
import { formatIssueKey, trackerPages } from './trackers'

const jira = { provider: 'jira', site: 'acme.example', project_key: 'ABC' } as const
const github = { provider: 'github', project_owner: 'acme', repo: 'shop' } as const

it.each<[TrackerParams | null, board?: string, issue?: string]>([
  [jira, 'https://acme.example/jira/software/projects/ABC', 'https://acme.example/browse/ABC-7'],
  [
    { ...jira, board_id: '12' },
    'https://acme.example/jira/software/projects/ABC/boards/12',
    'https://acme.example/browse/ABC-7',
  ],
  [{ ...jira, site: '' }],
  [{ provider: 'linear', team_key: 'ENG' }, 'https://linear.app/team/ENG', 'https://linear.app/issue/ENG-7'],
  [github, 'https://github.com/acme/shop/issues', 'https://github.com/acme/shop/issues/7'],
  [
    { ...github, github_host: 'git.acme.example' },
    'https://git.acme.example/acme/shop/issues',
    'https://git.acme.example/acme/shop/issues/7',
  ],
  [{ ...github, provider: 'gitlab' }],
  [{ provider: 'local' }],
  [null],
])('gives the pages of the board and of an issue with %o', (tracker, board, issue) => {
  const pages = trackerPages(tracker)
  expect([pages?.board, pages?.issue(7)]).toEqual([board, issue])
})

it.each([
  [{ provider: 'jira', project_key: 'ABC' }, 'ABC-7'],
  [{ provider: 'jira' }, '#7'],
  [{ provider: 'linear', team_key: 'OPS' }, 'OPS-7'],
  [{ provider: 'github', project_key: 'ABC' }, '#7'],
  [null, '#7'],
] as const)('with %o issue 7 is %s', (tracker, key) => {
  expect(formatIssueKey(7, tracker)).toBe(key)
})
