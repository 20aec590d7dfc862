import { INFLIGHT_TTL_MS } from '@shared/dispatch'
import { expect, it } from 'vitest'
import { createBoardItem } from '../../../../test/builders/board'
import { keepInflight } from './inflight'

it.each([
  { name: 'waits', items: [createBoardItem(1)], age: INFLIGHT_TTL_MS, kept: true },
  { name: 'waits for too long', items: [createBoardItem(1)], age: INFLIGHT_TTL_MS + 1, kept: false },
  { name: 'has moved', items: [createBoardItem(1, 'In Progress')], age: 0, kept: false },
  { name: 'is not on the board', items: [], age: 0, kept: true },
])('an issue given to a tab that $name stays marked: $kept', ({ items, age, kept }) => {
  const marks = new Map([['1', { timestamp: 1000, status: 'To Do' }]])
  expect(keepInflight(marks, items, 1000 + age).has('1')).toBe(kept)
})
