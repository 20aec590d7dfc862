import { nextTerminalName, shortName } from '@shared/tab-names'
import { expect, it } from 'vitest'
import { freeTabName, freeTerminalName } from './names'

it.each([
  { name: 'Amara', names: ['Bo', 'amara'], free: 'Amara' },
  { name: 'Code Agent', names: ['Code Agent', 'Code Agent 3'], free: 'Code Agent 2' },
  { name: 'Code Agent', names: ['Code Agent 1'], free: 'Code Agent 2' },
  { name: 'Code Agent 1', names: ['Code Agent 1'], free: 'Code Agent 1 2' },
  { name: 'Amara', names: ['amara 2', 'Amara the first'], free: 'Amara 3' },
])('beside $names a tab "$name" is named "$free"', ({ name, names, free }) => {
  expect(freeTabName(name, names)).toBe(free)
})

it('names terminals', () => {
  expect(freeTerminalName('Logs', ['Logs', 'Logs 2'])).toBe('Logs 3')
  expect(nextTerminalName([])).toBe('Terminal 1')
  expect(nextTerminalName(['Terminal 1', 'Logs 7'])).toBe('Terminal 2')
  expect(nextTerminalName(['Terminal 1', 'terminal 4b', 'Terminal x'])).toBe('Terminal 5')
})

it('cuts names to what a tab can show', () => {
  expect(shortName('  A very long tab name that goes on  ')).toBe('A very long tab name that')
  expect(shortName('🦊'.repeat(30))).toBe('🦊'.repeat(25))
})
