/*
 * Pins the values at which the console's time formats change unit, round or fall back.
 */
import { expect, it } from 'vitest'
import { formatElapsed, formatLogDuration, formatLogTime } from './console-times'

it('writes times, durations and ages', () => {
  expect(formatLogTime(new Date(2026, 3, 24, 9, 5, 7, 42).toISOString())).toBe('09:05:07.042')
  expect(formatLogTime('then')).toBe('then')

  // 999.6 is still below 1000, so it rounds to `1000ms` instead of turning into seconds.
  expect([0.4, 1, 999.6, 1234, 1500].map(formatLogDuration)).toEqual(['<1ms', '1ms', '1000ms', '1.23s', '1.50s'])

  const elapsed = [-0.5, 59.9, 75, 3600, 3725].map((seconds) => formatElapsed(1000, 1000 + seconds * 1000))
  expect(elapsed).toEqual(['0s', '59s', '1m', '1h0m', '1h2m'])
})
