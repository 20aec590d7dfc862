import { AuthMethod } from '@shared/schema/havrindel/v1/credential_pb'
import { expect, it } from 'vitest'
import { remoteTrackers } from '../../../../test/builders/remote-trackers'
import { Reply } from '../../../../test/builders/stand-in'

it('reports a mutation that answers success false', async () => {
  const linear = await remoteTrackers.linear()
  linear.addIssue()
  // The answer carries no GraphQL errors, so only the check of `success` in the client can notice
  // the failure.
  linear.graphql.issueUpdate = () => ({ success: false })
  const error = 'Linear did not carry out issueUpdate'

  await expect(linear.open().closeIssue(1)).rejects.toThrow(error)
  // The same failure rejects a single close, but becomes the result of its own issue in a change
  // of status.
  expect(await linear.open().setIssueStatus([{ issueNumber: 1, status: 'Done' }])).toEqual({
    1: { success: false, error },
  })
})

it('lists the finished issues that changed last, however many there are, and all open ones', async () => {
  const linear = await remoteTrackers.linear()
  // Done issues get the numbers 1 to 150 and the open ones 151 to 300, which is three pages of 50
  // for each status.
  for (const status of ['Done', 'To Do']) for (let count = 0; count < 150; count++) linear.addIssue({ status })
  // Issue 1 would otherwise be among the oldest and fall outside the part that is read.
  Object.assign(linear.issues[0] ?? {}, { updatedAt: '2026-02-01T00:00:00.000Z' })
  const finished = await linear.open().listIssuesByStatus('Done')
  // The first page holds issue 1 and 150 down to 102, the second 101 down to 52. Sorted by board
  // position, these 100 are 1 followed by 52 to 150.
  expect(finished.map(({ number }) => number)).toEqual([1, ...Array.from({ length: 99 }, (_, index) => 52 + index)])
  // A third request would mean that reading did not stop at the limit for finished issues.
  expect(linear.requests).toHaveLength(2)
  expect(await linear.open().listIssuesByStatus('To Do')).toHaveLength(150)
})

it('says of a comment from a connected service that its author has no Linear account', async () => {
  const linear = await remoteTrackers.linear()
  linear.addIssue()
  for (const body of ['Ours', 'From Slack']) await linear.open().postIssueComment(1, body)
  // Makes the second comment one that came through a connected service.
  Object.assign(linear.comments[1] ?? {}, { isExternal: true })
  const comments = await linear.open().listIssueComments(1)
  expect(comments.map(({ author }) => author)).toEqual(['ada', 'mallory (has no Linear account)'])
})

it('retries a rate limit that comes as status 400', async () => {
  const linear = await remoteTrackers.linear()
  linear.tokens.add('oauth-token')
  const limited = new Reply(400, { errors: [{ message: 'Rate limit exceeded', extensions: { code: 'RATELIMITED' } }] })
  // The request being answered is already counted, so the first two are refused and the third gets
  // through.
  linear.intercept(() => (linear.requests.length <= 2 ? limited : undefined))
  const waits: number[] = []
  const credential = { token: 'oauth-token', authMethod: AuthMethod.OAUTH }
  // Records the waiting times instead of sleeping, which keeps the test fast.
  const tracker = linear.open({}, { credential, transport: { wait: async (ms) => waits.push(ms) } })

  expect(await tracker.discoverProjects()).toEqual([{ id: 'team-1', number: 0, title: 'SHOP — Shop', url: '' }])
  // Two refusals give two waits, the second twice as long. Without the translation of this 400 to
  // 429 there would be no retry.
  expect(waits).toEqual([1000, 2000])
})

it("uses the workspace's labels but no groups, and creates a missing one once", async () => {
  const linear = await remoteTrackers.linear()
  const issues = [linear.addIssue({ labels: [] }), linear.addIssue({ labels: [] })]
  linear.labels.push(
    { id: 'workspace', name: 'Bug', isGroup: false, team: null },
    { id: 'group', name: 'Area', isGroup: true, team: null },
  )
  const tracker = linear.open()

  // Both calls can find "area" missing and try to create it; the one that fails must then pick up
  // the other's label.
  await Promise.all([1, 2].map((number) => tracker.addLabel(number, ['area', 'bug'])))
  // "area" is a new label because "Area" is a group, while "bug" finds the workspace's label and
  // keeps its spelling.
  for (const issue of issues) expect(issue.labels).toEqual(['area', 'Bug'])
  // Two labels were pushed above and one is created; a second "area" would make five.
  expect(linear.labels).toHaveLength(4)
})

it('counts duplicates as closed, and reads more children than one page holds', async () => {
  const linear = await remoteTrackers.linear()
  // Issue 2 is the first one added by the loop below, so the only blocker is a duplicate.
  linear.addIssue({ blockedBy: [2] })
  // 51 exceeds both the children read along with an issue and a full page of 50, so the list must
  // be read separately and across two pages.
  for (let count = 0; count < 51; count++) linear.addIssue({ parent: 1, status: 'Duplicate' })
  const tracker = linear.open()

  expect(await tracker.getOpenBlockers(1)).toEqual([])
  expect((await tracker.getIssue(1)).child_ids).toHaveLength(51)
  expect((await tracker.getChildIssueStates(1)).filter(({ state }) => state === 'CLOSED')).toHaveLength(51)
})

it('gives no number to a blocker or sub-issue of another team, which would name an issue of ours', async () => {
  const linear = await remoteTrackers.linear()
  linear.addIssue()
  const state = { name: 'To Do', type: 'unstarted' }
  const nodes = ['OPS-2', 'SHOP-3'].map((identifier) => ({ type: 'blocks', issue: { identifier, state } }))
  const page = { nodes, pageInfo: { hasNextPage: false } }
  linear.intercept(({ json }) => json?.query.includes('inverseRelations') && { data: { issue: { page } } })
  // The issue belongs to SHOP, so OPS-2 gets 0 and not 2, which would point to SHOP-2. It still
  // counts as an open blocker.
  expect((await linear.open().getOpenBlockers(1)).map(({ number }) => number)).toEqual([0, 3])
  const children = { ...page, nodes: nodes.map(({ issue }) => issue) }
  linear.intercept(({ json }) => json?.query.includes('children') && { data: { issue: { page: children } } })
  expect((await linear.open().getChildIssueStates(1)).map(({ number }) => number)).toEqual([0, 3])
})

it('plans issues for the active cycle, and takes any name for the signed-in user', async () => {
  const linear = await remoteTrackers.linear()
  const issue = linear.addIssue({ assignee: null })
  const tracker = linear.open()

  expect(await tracker.getActiveSprint()).toMatchObject({ id: '5', name: 'Cycle 5', state: 'active' })
  // "no-digits" yields the number 0 and is skipped without an error.
  await tracker.assignToSprint('5', ['no-digits', 'SHOP-1'])
  // The cycle is looked up before the issues, so an unknown one is reported even for an empty
  // list.
  await expect(tracker.assignToSprint('6', [])).rejects.toThrow('Cycle 6 not found for team SHOP')
  await tracker.assignIssue(1, ['Ada'])
  expect(issue).toMatchObject({ cycleId: 'cycle-5', assignee: linear.credential.accountId })
  // An empty list removes the assignee.
  await tracker.assignIssue(1, [])
  expect(issue.assignee).toBeNull()
})

it('uploads with the headers that Linear names and without the token, and hides the signature in errors', async () => {
  const linear = await remoteTrackers.linear()
  const upload = () => linear.open().uploadIssueAttachment(1, btoa('<svg/>'), 'flow.svg', 'image/svg+xml')

  expect(await upload()).toEqual({ url: `${linear.url}/assets/flow.svg` })
  expect(`${linear.files.get('flow.svg')}`).toBe('<svg/>')

  // Only the PUT fails, after Linear has given the address. The answer repeats that address with
  // its signature, as a storage service might in an error.
  linear.intercept(({ method, url }) => (method === 'PUT' ? new Reply(400, `Expired: ${url}`) : undefined))
  await expect(upload()).rejects.toThrow('Linear file upload PUT failed (400): Expired: /storage/flow.svg[redacted]')
})
