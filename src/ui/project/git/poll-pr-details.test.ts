import type { PrDetails } from '@shared/pull-requests'
import { expect, it, vi } from 'vitest'
import { pollPrDetailsUntilMergeable } from './poll-pr-details'

it.each([
  { answers: [null, false], delays: [2000], last: { mergeable: false } },
  {
    answers: [null, null, null, null],
    delays: [2000, 3000, 5000],
    last: { mergeable: false, mergeableState: 'unknown' },
  },
])('asks again while mergeability is unknown: $answers', async ({ answers, delays, last }) => {
  const waited: number[] = []
  const onDetails = vi.fn()
  pollPrDetailsUntilMergeable(async () => ({ mergeable: answers[waited.length] }) as PrDetails, onDetails, {
    schedule(run, delay) {
      waited.push(delay)
      run()
    },
  })
  await vi.waitFor(() => expect(onDetails).toHaveBeenLastCalledWith(last))
  expect(waited).toEqual(delays)
})
