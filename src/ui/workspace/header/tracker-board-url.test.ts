// @vitest-environment happy-dom
import type { TrackerParams } from '@shared/issues'
import { expect, it } from 'vitest'
import '../../../../test/builders/page-main-process'
import { trackerBoardUrl } from './tracker-board-url'

const jira = { provider: 'jira', site: 'acme.example', project_key: 'ABC' } as const
const github = { provider: 'github', project_owner: 'acme', repo: 'shop' } as const

it.each<[Partial<TrackerParams>, string | null]>([
  [jira, 'https://acme.example/jira/software/projects/ABC'],
  [{ ...jira, board_id: '12' }, 'https://acme.example/jira/software/projects/ABC/boards/12'],
  [{ provider: 'linear', team_key: 'ENG' }, 'https://linear.app/team/ENG'],
  [github, 'https://github.com/acme/shop/issues'],
  [{ ...github, github_host: 'git.acme.example' }, 'https://git.acme.example/acme/shop/issues'],
  [{ provider: 'local' }, null],
])('links %o to its own board', (tracker, url) => {
  expect(trackerBoardUrl({ project_owner: '', project_identifier: '', repo: '', ...tracker } as TrackerParams)).toBe(
    url,
  )
})
