import { expect, it } from 'vitest'
import { addPullRequest, remoteHosts, WITHOUT_PAUSES } from '../../../../test/builders/remote-hosts'
import { Reply, startStandIn } from '../../../../test/builders/stand-in'

it('follows neither a merge task nor a next page to another host', async () => {
  const [{ open, intercept }, other] = [await remoteHosts['bitbucket-cloud'](), await startStandIn({ contracts: [] })]
  intercept(({ method }) =>
    method === 'POST' ? new Reply(202, undefined, { Location: other.url }) : { values: [], next: other.url },
  )
  await expect(open({}, WITHOUT_PAUSES).mergePr(1)).rejects.toThrow('not on the server of the account')
  await expect(open().listPrs()).rejects.toThrow('not on the server of the account')
  expect(other.requests).toEqual([])
})

it.each([
  { task: { task_status: 'PENDING' }, message: /still merging/ },
  { task: { type: 'error', error: { message: 'Conflicts' } }, message: /not merged: Conflicts/ },
])('does not report a slow merge as done when its task answers $task', async ({ task, message }) => {
  const { hosted, open, intercept } = await remoteHosts['bitbucket-cloud']()
  addPullRequest(hosted, { head: 'feature' })
  intercept(({ path }) => path.includes('task-status') && task)
  const outcome = await open({}, WITHOUT_PAUSES).mergePr(1, 'squash')
  expect(outcome).toEqual({ merged: false, message: expect.stringMatching(message) })
})

it('quotes the base in its filter', async () => {
  const { hosted, open } = await remoteHosts['bitbucket-cloud']()
  for (const base of ['main', 'a" OR destination.branch.name = "main']) hosted.open({ head: 'feature', base })
  expect(await open().listPrs({ base: hosted.pulls[1]?.base })).toMatchObject([{ number: 2 }])
})
