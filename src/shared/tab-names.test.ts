import { expect, it } from 'vitest'
import { FUN_REVIEWER_NAMES, FUN_WORKER_NAMES, HUMAN_AGENT_NAMES, NERDY_AGENT_NAMES } from './agent-names'
import { pickAgentNames } from './tab-names'

it('numbers standard names on from the highest one', () => {
  const similar = ['Code Agent', 'code agent 9', 'Code Agent 8b', 'Code Agent  7', 'Review Agent 6']
  expect(pickAgentNames('standard', 'worker', 2, similar)).toEqual(['Code Agent 1', 'Code Agent 2'])
  expect(pickAgentNames('standard', 'worker', 1, ['Code Agent 1', 'Code Agent 003'])).toEqual(['Code Agent 4'])
  expect(pickAgentNames('standard', 'reviewer', 1, ['Review Agent 2', 'Review Agent 10'])).toEqual(['Review Agent 11'])
  expect(pickAgentNames('standard', 'reviewer', -1)).toEqual([])
})

it.each([
  { strategy: 'human', role: 'worker', pool: HUMAN_AGENT_NAMES },
  { strategy: 'unknown', role: 'reviewer', pool: HUMAN_AGENT_NAMES },
  { strategy: 'nerdy', role: 'reviewer', pool: NERDY_AGENT_NAMES },
  { strategy: 'fun', role: 'worker', pool: FUN_WORKER_NAMES },
  { strategy: 'fun', role: 'reviewer', pool: FUN_REVIEWER_NAMES },
] as const)('gives each $strategy name to one $role only', ({ strategy, role, pool }) => {
  const [inUse = '', ...free] = pool
  const names = pickAgentNames(strategy, role, pool.length + 1, [inUse, `${free[0]} 2`])
  expect(names.slice(0, free.length).sort()).toEqual([...free].sort())

  const numbered = names.slice(free.length)
  expect(new Set(numbered).size).toBe(2)
  expect(numbered.every((name) => name.endsWith(' 2') && pool.includes(name.slice(0, -2)))).toBe(true)
  expect(numbered).not.toContain(`${free[0]} 2`)
  expect(pickAgentNames(strategy, role, 0)).toEqual([])
})
