// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { useRotatingVerb } from './use-rotating-verb'
import { VERB_POOLS } from './verb-pools'

it('turns into another verb while active, and runs no timer otherwise', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { result, rerender } = renderHook((active) => useRotatingVerb('working', active), { initialProps: true })
  act(() => vi.advanceTimersByTime(1000))
  const first = result.current
  act(() => vi.advanceTimersByTime(9000))
  const second = result.current
  expect(VERB_POOLS.working).toEqual(expect.arrayContaining([first, second]))
  expect(second).not.toBe(first)

  rerender(false)
  expect([result.current, vi.getTimerCount()]).toEqual([second, 0])
})
