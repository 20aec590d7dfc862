import type { AuthoredText } from '@shared/issues'
import { describe, expect, it } from 'vitest'
import { addPullRequest, remoteHosts } from '../../../../test/builders/remote-hosts'
import { remoteTrackers } from '../../../../test/builders/remote-trackers'
import { Reply } from '../../../../test/builders/stand-in'

/** Names the authors, with an exclamation mark after each outsider. */
const authorsOf = (texts: { author: string; isFromOutsider?: true }[]) =>
  texts.map(({ author, isFromOutsider }) => author + (isFromOutsider ? '!' : ''))

it.each([
  { kind: 'github', outsider: { author: 'mallory' } },
  { kind: 'jira', outsider: { isFromCustomer: true } },
] as const)('issues and comments of $kind mark outsiders', async ({ kind, outsider }) => {
  const service = await remoteTrackers[kind]()
  const tracker = service.open()
  service.addIssue()
  service.addIssue(outsider)
  const marksOf = (texts: AuthoredText[]) => texts.map(({ isFromOutsider }) => isFromOutsider)
  expect(marksOf([await tracker.getIssue(1), await tracker.getIssue(2)])).toEqual([undefined, true])
  expect(marksOf(await tracker.listIssuesByStatus('To Do'))).toEqual([undefined, true])

  for (const body of ['Ours', 'Theirs']) await tracker.postIssueComment(1, body)
  Object.assign(service.comments[1] ?? {}, outsider)
  const comments = await tracker.listIssueComments(1)
  expect(marksOf(comments)).toEqual([undefined, true])
  expect(marksOf([await tracker.getComment(`${comments[1]?.id}`)])).toEqual([true])
})

it('GitHub tells deleted accounts and members whose membership is hidden apart, and leaves out bots', async () => {
  const github = await remoteTrackers.github()
  github.addIssue()
  for (const [id, author] of [null, 'grace', 'review[bot]'].entries()) {
    github.comments.push({ id, number: 1, body: 'Fix it', author })
  }
  const listAuthors = async () => authorsOf(await github.open().listIssueComments(1))
  expect(await listAuthors()).toEqual(['!', 'grace', 'review[bot]'])
  expect(github.requests).toHaveLength(2)

  github.comments.push({ id: 3, number: 1, body: 'Fix it', author: 'mallory' })
  const hidden = { viewer: { login: 'ada' }, repository: { isPrivate: false, u0: null, u1: null } }
  github.intercept(
    ({ json }) => json?.query.includes('isPrivate') && { data: hidden, errors: [{ message: 'No permission' }] },
  )
  expect(await listAuthors()).toEqual(['!', 'grace', 'review[bot]', 'mallory!'])
})

it.each([
  new Reply(200, { errors: [{ type: 'RATE_LIMITED', message: 'API rate limit exceeded' }] }),
  new Reply(403, { message: 'You have exceeded a secondary rate limit' }),
  new Reply(502),
])('GitHub still marks outsiders, but nobody in a private repository, when GraphQL answers %j', async (failure) => {
  const github = await remoteTrackers.github()
  github.addIssue()
  for (const [id, author] of ['ada', 'grace', 'mallory'].entries()) {
    github.comments.push({ id, number: 1, body: 'Fix it', author })
  }
  const listAuthors = async () => authorsOf(await github.open().listIssueComments(1))
  github.intercept(({ path }) => path === '/graphql' && failure)
  expect(await listAuthors()).toEqual(['ada', 'grace', 'mallory!'])
  github.repository.isPrivate = true
  expect(await listAuthors()).toEqual(['ada', 'grace', 'mallory'])
  github.intercept(({ path }) => !path.endsWith('/comments') && failure)
  expect(await listAuthors()).toEqual(['ada', 'grace', 'mallory!'])
})

describe.each(['github', 'gitlab'] as const)('pull requests of %s', (kind) => {
  async function startWithTexts() {
    const host = await remoteHosts[kind]()
    const { hosted } = host
    addPullRequest(hosted, { head: 'ours', author: 'grace' })
    addPullRequest(hosted, { head: 'theirs', author: 'mallory', fork: 'mallory/shop' })
    for (const author of ['ada', 'grace', 'mallory'])
      hosted.addComment(1, 'Fix it', { path: 'new.txt', line: 1 }, author)
    return { ...host, scm: host.open() }
  }

  it('mark the texts of people who are no members', async () => {
    const { scm } = await startWithTexts()
    expect(authorsOf((await scm.listPrComments(1)).reviewComments)).toEqual(['ada', 'grace', 'mallory!'])
    expect(authorsOf([await scm.getPrDetails(1), await scm.getPrDetails(2)])).toEqual(['grace', 'mallory!'])
    expect((await scm.listPrs({ marksOutsiders: true })).map(({ isFromOutsider }) => isFromOutsider)).toEqual([
      true,
      undefined,
    ])
  })

  it('mark nobody when the project is private', async () => {
    const { scm, intercept } = await startWithTexts()
    const listAuthors = async () => authorsOf((await scm.listPrComments(1)).reviewComments)
    intercept(({ path, json }) => {
      if (path === '/api/v4/projects/acme%2Fshop') return { visibility: 'internal' }
      return (
        json?.query.includes('isPrivate') && { data: { viewer: { login: 'ada' }, repository: { isPrivate: true } } }
      )
    })
    expect(await listAuthors()).toEqual(['ada', 'grace', 'mallory'])
  })
})

it('GitLab marks nobody when it does not say who is a member', async () => {
  const { hosted, intercept, open } = await remoteHosts.gitlab()
  addPullRequest(hosted, { head: 'ours' })
  hosted.addComment(1, 'Fix it', { path: 'new.txt', line: 1 }, 'mallory')
  intercept(({ path }) => path.includes('members') && new Reply(403, { message: 'Forbidden' }))
  expect(authorsOf((await open().listPrComments(1)).reviewComments)).toEqual(['mallory'])
})
