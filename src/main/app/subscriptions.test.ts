import { bridgeMembers } from '@shared/window-bridge/members'
import { expect, it } from 'vitest'

const SOURCES = Object.values(
  import.meta.glob<string>(['/src/main/**/*.ts', '!**/*.test.*'], { query: '?raw', import: 'default', eager: true }),
)

it('has a sender in the main process for every subscription of the window bridge', () => {
  const subscriptions = Object.entries(bridgeMembers).filter(([, { kind }]) => kind === 'subscription')
  const unsent = subscriptions.filter(([name]) => !SOURCES.some((code) => code.includes(`'${name}'`)))
  expect(unsent.map(([name]) => name)).toEqual([])
})
