// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { holdAnswer } from '../../../../test/builders/session'
import { fetchBlockers, useEpicBlockersStore } from './epic-blockers-store'

it('keeps the blockers among the siblings of the epic that was opened last, whatever else arrives', async () => {
  const release = holdAnswer('tracker.getBlockerNumbers')
  void fetchBlockers(1, [2, 3], {})
  mainProcess.answer('tracker.getBlockerNumbers', ({ issueNumber }) =>
    issueNumber === 12 ? [11, 99] : Promise.reject(new Error('Down')),
  )
  await fetchBlockers(10, [11, 12], {})
  await release([2])
  expect(useEpicBlockersStore.getState()).toMatchObject({ loading: false, blockerEdges: new Map([[12, [11]]]) })
})
