// @vitest-environment happy-dom
import { parseStatusUpdate } from '@shared/tab-status'
import type { PtySpawnRequest } from '@shared/terminals'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { followTabs, sentTo } from '../../../../test/builders/conversation'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { handleTabClick } from '../tabs/navigation'
import { spawnPtySession } from '../tabs/spawn-pty-session'
import { findTab } from '../tabs/tabs-store'
import { followTerminals } from './follow-terminals'
import { stopTerminalAgent } from './headless-chat'

it('never makes Claude Code exit by stopping it repeatedly, or while it does nothing', () => {
  // The pause between two stops is a timer of 1,200 ms, which the test must be able to run out at
  // will.
  vi.useFakeTimers()
  followTabs(createAgentTab('t', 'worker', { session: { pty: true } }))
  const stopFollowing = followTerminals()
  onTestFinished(() => {
    // Statuses are kept for the whole module. Stopping forgets the one of 't', which later tests
    // use again.
    stopFollowing()
    vi.useRealTimers()
  })
  const stops = () => sentTo('terminal.write').length

  mainProcess.push('terminal.onStatus', 't', 'idle')
  stopTerminalAgent('t')
  expect(stops()).toBe(0)

  mainProcess.push('terminal.onStatus', 't', 'busy')
  stopTerminalAgent('t')
  // The status is still 'busy', so nothing but the entry in justStopped holds back this second
  // Ctrl+C.
  stopTerminalAgent('t')
  expect(stops()).toBe(1)
  // It may not have reacted.
  vi.runAllTimers()
  // The pause is over and no new status has come, so the agent still counts as at work and gets
  // another Ctrl+C.
  stopTerminalAgent('t')
  expect(stops()).toBe(2)
})

it('says that a session is starting until its agent has reported a status', async () => {
  followTabs(createAgentTab('t', 'worker'))
  onTestFinished(followTerminals())
  await spawnPtySession({ tabId: 't' } as PtySpawnRequest)
  expect(parseStatusUpdate(findTab('t')?.lastStatusUpdate)?.message).toBe('Session starting')
  // 'idle' removes the status line by its reason, 'session_starting'. The status 'starting' would
  // leave it.
  mainProcess.push('terminal.onStatus', 't', 'idle')
  expect(findTab('t')?.lastStatusUpdate).toBe('')
})

it('marks an agent that waits for an answer in its terminal until it has one, also when the user has only looked', () => {
  followTabs(createAgentTab('t', 'worker', { session: { pty: true } }))
  onTestFinished(followTerminals())
  const shown = () => [findTab('t')?.notificationState, parseStatusUpdate(findTab('t')?.lastStatusUpdate)?.message]

  mainProcess.push('terminal.onStatus', 't', 'waiting')
  // The click clears the mark, which changes the tabs. followTerminals then finds a terminal
  // session that is 'waiting' without a mark and sets it again.
  handleTabClick({ id: 't' })
  expect(shown()).toEqual(['permission_prompt', 'Waiting for your answer'])
  // Leaving 'waiting' clears both the mark and the status line, since the latter has the reason
  // 'terminal_waiting'.
  mainProcess.push('terminal.onStatus', 't', 'busy')
  expect(shown()).toEqual([undefined, undefined])
})

it('marks an agent whose start seems to need the user once, since one in a sandbox never reports its status', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  followTabs(createAgentTab('t', 'worker', { session: { pty: true } }))
  onTestFinished(followTerminals())

  mainProcess.push('terminal.onStatus', 't', 'starting')
  // Runs the 4,000 ms timer that 'starting' has set, which turns the status into 'slow-start'.
  vi.runAllTimers()
  expect(findTab('t')?.notificationState).toBe('permission_prompt')
  // Only 'waiting' is marked again after a click. With 'slow-start' the mark would otherwise stay
  // for good, as no further status replaces it.
  handleTabClick({ id: 't' })
  expect(findTab('t')?.notificationState).toBeUndefined()
})
