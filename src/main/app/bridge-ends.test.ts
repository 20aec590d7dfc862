/*
 * Compares the list of bridge members with the source code on both sides of the bridge. The
 * sources are loaded as plain text and searched for names, so nothing of them is run.
 */
import { type BridgeMember, bridgeMembers } from '@shared/window-bridge/members'
import { expect, it } from 'vitest'

const raw = (files: Record<string, unknown>) => Object.values(files) as string[]
/**
 * Tests are left out, since a name mentioned only there would pass for a use.
 */
const MAIN = raw(
  import.meta.glob(['/src/main/**/*.ts', '!**/*.test.*'], { query: '?raw', import: 'default', eager: true }),
)
const PAGES = raw(
  import.meta.glob(['/src/ui/**/*.{ts,tsx}', '!**/*.test.*'], { query: '?raw', import: 'default', eager: true }),
)
const MEMBERS = Object.keys(bridgeMembers) as BridgeMember[]

/** No page's code uses these. They serve the developer tools, the benchmark and end-to-end tests. */
const USED_FROM_OUTSIDE: BridgeMember[] = [
  'dev.resetCapability',
  'getWindowBounds',
  'reingestSession',
  'renderMermaidMarkup',
  'sandbox.stop',
  'setSessionTail',
  'shell',
]

it('has a sender in the main process for every subscription', () => {
  const subscriptions = MEMBERS.filter((name) => bridgeMembers[name].kind === 'subscription')
  // Looks for the full name in single quotes, so a sender has to write it out as such a literal.
  expect(subscriptions.filter((name) => !MAIN.some((code) => code.includes(`'${name}'`)))).toEqual([])
})

it('has a caller or listener in a page for every member', () => {
  // Fails in both directions: when a member loses its last use in a page, and when a listed one
  // gains a use. The list must stay sorted to match.
  expect(MEMBERS.filter((name) => !isUsedByPage(name)).sort()).toEqual(USED_FROM_OUTSIDE)
})

/** Finds `group.member` and `{ member } = WindowBridge.group`. */
function isUsedByPage(name: string): boolean {
  // "sandbox.stop" gives the member "stop" and the group "sandbox". "shell" has no group, so its
  // owner is WindowBridge itself.
  const [member, group] = name.split('.').reverse()
  const owner = group ?? 'WindowBridge'
  const use = new RegExp(`\\b${owner}\\s*\\.${member}\\b|\\b${member}\\b[\\w\\s,]*} = (WindowBridge\\.)?${owner}\\b`)
  return PAGES.some((code) => code.includes(`${member}`) && use.test(code))
}
