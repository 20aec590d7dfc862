import { storeLaunchParams } from '@main/projects'
import { expect, it } from 'vitest'
import { createProject } from '../../../../test/builders/project'
import { createBegunRuns } from './begun-runs'

it('counts a tool call as an answer of the run that makes it', async () => {
  const { connection, createTab } = await createProject()
  const { id } = await createTab('Ada', 'worker')
  storeLaunchParams(connection, id, { run: { id: 'present', state: 'asked' } })
  const { hasAnswered, noteCalls } = createBegunRuns(connection)
  const answer = noteCalls(async (method) => method)
  const seen = [hasAnswered(id)]
  for (const run_id of ['earlier', 'present']) {
    expect(await answer('getIssue', { run_id })).toBe('getIssue')
    seen.push(hasAnswered(id))
  }
  expect(seen).toEqual([false, false, true])
})
