import { expect, it } from 'vitest'
import { FUN_REVIEWER_NAMES, FUN_WORKER_NAMES, HUMAN_AGENT_NAMES, NERDY_AGENT_NAMES } from './agent-names'

it.each([
  { list: HUMAN_AGENT_NAMES, size: 819, name: /^[A-Za-z-]{2,11}$/ },
  { list: NERDY_AGENT_NAMES, size: 383, name: /^[\p{L}'-]{2,17}$/u },
  { list: FUN_WORKER_NAMES, size: 127, name: /^[A-Za-z]+$/ },
  { list: FUN_REVIEWER_NAMES, size: 123, name: /^[\p{L}-]+$/u },
])('offers $size different names that fit on a tab', ({ list, size, name }) => {
  expect(new Set(list).size).toBe(size)
  expect(list).toHaveLength(size)
  expect(list.filter((entry) => !name.test(entry))).toEqual([])
})

it('keeps people apart from scientists, so that a change of strategy shows', () => {
  expect(HUMAN_AGENT_NAMES.filter((name) => NERDY_AGENT_NAMES.includes(name))).toEqual([])
})
