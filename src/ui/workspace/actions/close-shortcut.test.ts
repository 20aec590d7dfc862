// @vitest-environment happy-dom
import type { AgentTab } from '@ui/project'
import { expect, it } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { decideClose } from './close-shortcut'

const session = { sdk: true }
const shell = { id: 'shell' } as AgentTab['subtabs'][number]
const idle = createAgentTab('idle', 'worker')
const working = createAgentTab('working', 'worker', { session, dispatchedIssueNumber: '7' })
const review = createAgentTab('review', 'admin', { session, dispatchedIssueNumber: '7' })
const finished = createAgentTab('finished', 'admin', { session, isCompleted: true })
const withShell = createAgentTab('withShell', 'worker', { subtabs: [shell] })

it.each([
  {
    tabs: [{ ...working, subtabs: [shell] }],
    active: 'working',
    subtab: 'shell',
    action: { kind: 'close-subtab', subtab: shell },
  },
  { tabs: [working], active: 'working', subtab: 'gone', action: { kind: 'stop-work', tab: working } },
  { tabs: [review], active: 'review', action: { kind: 'end-session' } },
  { tabs: [finished, working], active: 'finished', action: { kind: 'dismiss', tab: finished } },
  { tabs: [withShell, working], active: 'withShell', action: { kind: 'close-subtab', subtab: shell } },
  { tabs: [review, idle, working], active: '', action: { kind: 'list-sessions', names: ['review', 'working'] } },
  { tabs: [withShell, idle], active: 'idle', action: { kind: 'nothing' } },
  { tabs: [idle, finished], active: 'idle', action: { kind: 'close-window' } },
])('on tab $active the close shortcut means $action.kind', ({ tabs, active, subtab = null, action }) => {
  const subtabSessions = new Map([['shell', { pty: true } as const]])
  expect(decideClose({ tabs, activeTabId: active, activeSubtabId: subtab, subtabSessions })).toEqual(action)
})
