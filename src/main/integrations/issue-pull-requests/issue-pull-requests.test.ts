import type { PrDetails } from '@shared/pull-requests'
import { expect, it } from 'vitest'
import { migrateTo, openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { remoteHosts } from '../../../../test/builders/remote-hosts'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { LocalSourceControl } from '../local/local-source-control'
import { IssuePullRequests } from './issue-pull-requests'

type Tracker = 'local' | 'github'

/** A project whose origin is at GitHub, with the branch "ISSUE-1-door" there and here. */
async function setUp(tracker: Tracker) {
  const [github, project] = await Promise.all([remoteHosts.github(), createTrackedProject()])
  const { git, path } = project.repository
  const nameTracker = (provider: Tracker) =>
    writeFiles(path, { '.ivra/workflows.json': JSON.stringify({ tracker: { provider } }) })
  nameTracker(tracker)
  git('branch', 'ISSUE-1-door')
  git('push', '--quiet', github.hosted.path, 'main', 'ISSUE-1-door', 'main:refs/heads/patch-1')
  git('remote', 'add', 'origin', github.remoteUrl)
  await project.credentials.setCredential({ provider: 'github', credential: github.credential })
  return {
    ...project,
    hosted: github.hosted,
    nameTracker,
    find: async () => (await project.openPullRequests()).find(1),
  }
}

const ours = { title: 'ISSUE-1 - Door', head: 'ISSUE-1-door', base: 'main', body: 'Paint it' }

it.each<{ tracker: Tracker; line: string }>([
  { tracker: 'github', line: 'Closes #1' },
  { tracker: 'local', line: 'Ivra-Issue: ISSUE-1' },
])(
  'finds the pull request that Ivra opened for an issue of $tracker, whatever the texts of others say',
  async (row) => {
    const { hosted, openPullRequests, find } = await setUp(row.tracker)
    const { number } = await (await openPullRequests()).createOrFind(ours, 1)
    hosted.open({ head: 'ISSUE-1-door', body: 'Closes #1', fork: 'mallory/shop' })
    hosted.open({ head: 'patch-1', body: 'Fixes #1' })
    expect(hosted.find(number).body).toBe(`Paint it\n\n${row.line}`)
    expect(await find()).toMatchObject({ prNumber: number, headRefName: 'ISSUE-1-door' })
  },
)

it.each<{ tracker: Tracker; pr: { head: string; body: string; fork?: string }; isFound: boolean }>([
  { tracker: 'github', pr: { head: 'ISSUE-1-door', body: 'Closes #1', fork: 'mallory/shop' }, isFound: false },
  { tracker: 'github', pr: { head: 'patch-1', body: 'Fixes #1' }, isFound: true },
  // GitHub's issue 1 is not Ivra's.
  { tracker: 'local', pr: { head: 'patch-1', body: 'Fixes #1' }, isFound: false },
  // As earlier versions opened them.
  { tracker: 'local', pr: { head: 'ISSUE-1-door', body: 'Closes #1' }, isFound: true },
  // From the Ivra of a colleague, which counts its issues by itself.
  { tracker: 'local', pr: { head: 'ISSUE-1-window', body: 'Ivra-Issue: ISSUE-1' }, isFound: false },
])('without a stored one, takes $pr for issue 1 of $tracker: $isFound', async ({ tracker, pr, isFound }) => {
  const { hosted, find } = await setUp(tracker)
  hosted.open(pr)
  expect(await find()).toEqual(isFound ? expect.objectContaining({ prNumber: 1, headRefName: pr.head }) : null)
})

it.each<{ tracker: Tracker; line: string }>([
  { tracker: 'github', line: 'Fixes #2' },
  { tracker: 'local', line: 'Closes ISSUE-2' },
])(
  'finds a stored pull request also for the other issue of $tracker that its text closes',
  async ({ tracker, line }) => {
    const { hosted, nameTracker, openPullRequests } = await setUp(tracker)
    const { number } = await (await openPullRequests()).createOrFind({ ...ours, body: line }, 1)
    const find = async (issue: number) => (await openPullRequests()).find(issue)
    expect(await Promise.all([find(1), find(2), find(3)])).toMatchObject([
      { prNumber: number },
      { prNumber: number },
      null,
    ])

    nameTracker(tracker === 'local' ? 'github' : 'local')
    hosted.find(number).body = 'Closes #2 and closes ISSUE-2'
    expect(await find(2)).toBeNull()
  },
)

it("does not take an epic's pull request for that of a sub-issue which it closes", async () => {
  const { hosted, repository, openPullRequests } = await setUp('github')
  const head = 'epic/ISSUE-1-house'
  repository.git('push', '--quiet', hosted.path, `main:refs/heads/${head}`)
  await (await openPullRequests()).create({ ...ours, head, body: 'Closes #1, closes #2' }, 1)
  expect(await (await openPullRequests()).find(2)).toBeNull()
})

it('goes on to the next pull request after a closed or merged one', async () => {
  const { hosted, openPullRequests, find } = await setUp('github')
  const create = async () => hosted.find((await (await openPullRequests()).create(ours, 1)).number)
  ;(await create()).state = 'closed'
  expect(await find()).toBeNull()

  const second = await create()
  expect(await find()).toMatchObject({ prNumber: second.number })
  hosted.merge(second, {})
  expect(await find()).toMatchObject({ prNumber: second.number, merged: true })

  const colleagues = hosted.open({ head: 'patch-1', body: 'Fixes #1' })
  expect(await find()).toMatchObject({ prNumber: colleagues.number })
  const third = await create()
  expect(await find()).toMatchObject({ prNumber: third.number })
})

it.each([
  { mergedInto: 'main', base: 'release/1.x', isFound: false },
  { mergedInto: 'release/1.x', base: 'release/1.x', isFound: true },
  // A sub-issue whose epic has been merged since.
  { mergedInto: 'epic/ISSUE-9-house', base: 'main', isFound: true },
  { mergedInto: 'epic/ISSUE-9-house', base: 'release/1.x', isFound: false },
])('after a merge into $mergedInto, takes a pull request of others into $base: $isFound', async (row) => {
  const { hosted, openPullRequests, find } = await setUp('github')
  for (const branch of [row.mergedInto, row.base]) hosted.setBranch(branch, `${hosted.headOf('main')}`)
  const { number } = await (await openPullRequests()).create({ ...ours, base: row.mergedInto }, 1)
  hosted.merge(hosted.find(number), {})
  const other = hosted.open({ head: 'patch-1', base: row.base, body: 'Backport\n\nCloses #1' })
  expect(await find()).toMatchObject(row.isFound ? { prNumber: other.number } : { prNumber: number, merged: true })
})

it('leaves an issue to its own pull request only while that is open', async () => {
  const { hosted, openPullRequests } = await setUp('github')
  const pullRequests = await openPullRequests()
  const own = await pullRequests.create(ours, 1)
  const { number } = await pullRequests.create({ ...ours, head: 'patch-1', body: 'Closes #1' }, 2)
  const details = await pullRequests.host.getPrDetails(number)
  expect(await pullRequests.issueOf(details)).toMatchObject({ issueNumber: 2, closedIssues: [] })
  hosted.find(own.number).state = 'closed'
  expect(await pullRequests.issueOf(details)).toMatchObject({ issueNumber: 2, closedIssues: [1] })
})

it("does not take a former tracker's pull request for the issue of the same number", async () => {
  const { openPullRequests, nameTracker, find } = await setUp('local')
  const { number } = await (await openPullRequests()).create(ours, 1)
  nameTracker('github')
  expect(await find()).toBeNull()
  const details = { number, headRefName: ours.head, body: '' } as PrDetails
  expect(await (await openPullRequests()).issueOf(details)).toEqual({ isIssueStored: true })
  nameTracker('local')
  expect(await find()).toMatchObject({ prNumber: number })
})

it('refuses to hand in an issue on the branch of another', async () => {
  const { openPullRequests } = await setUp('local')
  const pullRequests = await openPullRequests()
  await pullRequests.createOrFind(ours, 1)
  expect(await pullRequests.createOrFind(ours, 1)).toMatchObject({ isNew: false })
  await expect(pullRequests.createOrFind(ours, 2)).rejects.toThrow('belongs to issue 1')
})

it.each<{ tracker: Tracker; body: string; sent?: string }>([
  { tracker: 'github', body: 'Part of #1. The issue stays open.' },
  { tracker: 'local', body: 'Part of ISSUE-1' },
  // GitHub would close its own issue 1.
  { tracker: 'local', body: 'Closes #1', sent: 'Closes ISSUE-1' },
])('lets an agent decide whether "$body" closes the issue of $tracker', async ({ tracker, body, sent = body }) => {
  const { hosted, openPullRequests, find } = await setUp(tracker)
  const pullRequests = await openPullRequests()
  const opened = await pullRequests.create({ ...ours, body }, 1)
  expect(hosted.find(opened.number).body).toBe(sent)
  expect(await find()).toMatchObject({ prNumber: opened.number })

  const { number } = await pullRequests.createOrFind({ ...ours, head: 'patch-1' }, 1)
  await pullRequests.edit(number, { body })
  expect(hosted.find(number)).toMatchObject({ title: ours.title, body: sent })
})

it("does not take the branch of a local issue for GitHub's issue of the same number", async () => {
  const { id, hosted, openTracker, openPullRequests, nameTracker, find } = await setUp('local')
  await (await openTracker({ provider: 'local', repository_window_id: id })).createIssue('Door', '')
  nameTracker('github')
  const { number } = await (await openPullRequests()).create(ours)
  expect(hosted.find(number).body).toBe(ours.body)
  expect(await find()).toBeNull()
})

it('still knows the issues of the local pull requests of earlier versions', async () => {
  const connection = await openTestDatabase(131)
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('p', 'p', '/p')")
  connection.run(
    `INSERT INTO local_pull_requests (id, number, repository_window_id, issue_number, title, head_branch, base_branch)
     VALUES ('a', 4, 'p', 1, 'Door', 'door', 'main')`,
  )
  await migrateTo(connection)
  const host = new LocalSourceControl(connection, 'p', '/p')
  host.getPrDetails = async () => ({ number: 4, state: 'open', headRefName: 'door', url: '' }) as never
  const readIssueSource = async () => ({ tracker: 'jira PROJ', prefix: 'PROJ', isInRepository: false })
  const findBase = async () => 'main'
  const pullRequests = new IssuePullRequests({ connection, projectId: 'p', host, readIssueSource, findBase })
  expect(await pullRequests.find(1)).toEqual({ prNumber: 4, headRefName: 'door', url: '' })
})
