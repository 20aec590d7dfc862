import type { PrDetails } from '@shared/pull-requests'
import { expect, it, onTestFinished, vi } from 'vitest'
import { pollPrDetailsUntilMergeable } from './poll-pr-details'

it.each([
  { answers: [null, false], askedAt: [0, 2000], last: { mergeable: false } },
  { answers: [undefined], askedAt: [0], last: { mergeable: undefined } },
  {
    answers: [null, null, null, null],
    askedAt: [0, 2000, 5000, 10_000],
    last: { mergeable: false, mergeableState: 'unknown' },
  },
])('asks again while mergeability is unknown: $answers', async ({ answers, askedAt, last }) => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const times: number[] = []
  const onDetails = vi.fn()
  pollPrDetailsUntilMergeable(
    async () => ({ state: 'open', mergeable: answers[times.push(Date.now()) - 1] }) as PrDetails,
    onDetails,
    vi.fn(),
  )
  await vi.runAllTimersAsync()
  expect([times, onDetails.mock.lastCall]).toEqual([askedAt, [expect.objectContaining(last)]])
})
