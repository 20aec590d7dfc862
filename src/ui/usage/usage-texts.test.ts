/*
 * Checks the usage texts and the chart's ticks and day labels at the values where a unit, a
 * rounding or a step changes.
 */
import { expect, it } from 'vitest'
import { labelledDays, tickStep } from './dashboard/time-series'
import { formatCostCents, formatElapsedMs, formatMinutesDuration, formatTokenCount } from './usage-texts'

it('writes costs, counts and durations', () => {
  expect([0, 0.4, 1, 123_456].map(formatCostCents)).toEqual(['<$0.01', '<$0.01', '$0.01', '$1234.56'])
  expect([999, 1500, 2_500_000].map(formatTokenCount)).toEqual(['999', '1.5K', '2.5M'])
  expect([0.5, 59.7, 90, 119.8, 1440, 1500].map(formatMinutesDuration)).toEqual([
    '30s',
    '1h',
    '1h 30m',
    '2h',
    '1d',
    '1d 1h',
  ])
  expect([0, 59 * 60_000, 120 * 60_000].map(formatElapsedMs)).toEqual(['-', '59m', '2h 0m'])
})

it('scales the time chart to round ticks, and keeps its day labels apart', () => {
  expect([0, 0.5, 130, 400, 401].map(tickStep)).toEqual([20, 1, 50, 100, 200])
  // Steps of 3 over 14 days would reach index 12, right beside the last day, 13, so 13 takes its
  // place.
  expect([2, 13, 14].map(labelledDays)).toEqual([
    [0, 1],
    [0, 3, 6, 9, 12],
    [0, 3, 6, 9, 13],
  ])
})
