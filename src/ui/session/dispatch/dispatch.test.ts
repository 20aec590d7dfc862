// @vitest-environment happy-dom
import type { DispatchCapacity } from '@shared/dispatch'
import { type AgentTab, useBoardStore } from '@ui/project'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { chatOf, openSession, sentTo } from '../../../../test/builders/session'
import { getConversation } from '../conversation'
import { findTab, handleTabClick, patchTab, setLaunching, useTabs } from '../tabs'
import { dispatchIssue, followDispatcher } from '.'
import { buildCapacity } from './reports'

const tab = (id: string, fields: Partial<AgentTab> = {}) =>
  ({ id, name: id, role: 'worker', worktreePath: `/${id}`, ...fields }) as AgentTab
const sent = (member: string) => mainProcess.sent.filter(([name]) => name === member).map(([, argument]) => argument)

function follow(tabs: AgentTab[], resumePhaseComplete = true) {
  mainProcess.sent.length = 0
  useTabs.setState({ ...useTabs.getInitialState(), projectId: 'p', tabs, resumePhaseComplete })
  const stop = followDispatcher()
  onTestFinished(() => {
    stop()
    // The next test would take the project for resumed already.
    useTabs.setState(useTabs.getInitialState(), true)
  })
}

it.each<{ state: string; fields: Partial<AgentTab>; isIdle: boolean; holdsIssue: boolean }>([
  { state: 'at rest', fields: {}, isIdle: true, holdsIssue: false },
  { state: 'running', fields: { session: { sdk: true } }, isIdle: false, holdsIssue: true },
  { state: 'launching', fields: { id: 'launching' }, isIdle: false, holdsIssue: true },
  { state: 'waiting to be resumed', fields: { sessionId: 's' }, isIdle: false, holdsIssue: true },
  // It can have sent the issue back to the agents, and stays open until the user closes it.
  {
    state: 'a review',
    fields: { session: { sdk: true }, sessionId: 's', role: 'admin' },
    isIdle: false,
    holdsIssue: false,
  },
  { state: 'a review without a session', fields: { sessionId: 's', role: 'admin' }, isIdle: false, holdsIssue: false },
])('a tab that is $state: idle $isIdle, holds its issue $holdsIssue', ({ fields, isIdle, holdsIssue }) => {
  const tabs = [tab('a', { dispatchedIssueNumber: '7', ...fields })]
  const capacity = buildCapacity({ tabs, launching: new Set(['launching']), resumePhaseComplete: true }, true)
  expect([Object.keys(capacity.idleTabsByRole), capacity.activeIssueIds]).toEqual([
    isIdle ? ['worker'] : [],
    holdsIssue ? ['7'] : [],
  ])
})

it('reports capacity when it changes, and diagnostics once per burst', async () => {
  follow([tab('a')])
  patchTab('a', { lastStatusUpdate: 'one' })
  setLaunching('a', true)
  patchTab('a', { lastStatusUpdate: 'two' })
  const reports = sent('dispatch.reportCapacity') as DispatchCapacity[]
  expect(reports.map(({ idleTabsByRole }) => idleTabsByRole)).toEqual([{ worker: [{ id: 'a', name: 'a' }] }, {}])
  await vi.waitFor(() => expect(sent('diagnostics.pushSnapshot')).not.toEqual([]), 10_000)
  expect(sent('diagnostics.pushSnapshot')).toMatchObject([{ tabs: [{ status: 'launching', lastStatusUpdate: 'two' }] }])
})

it('launches a directed issue on one tab only', () => {
  follow([tab('a'), tab('b')])
  const directive = { type: 'launchOnTab', issueId: '7', issueNumber: 7, title: 'Login', role: 'worker' } as const
  for (const tabId of ['a', 'b']) mainProcess.push('dispatch.onDirective', { ...directive, tabId, tabName: tabId })
  expect([findTab('a')?.dispatchedIssueNumber, findTab('b')?.dispatchedIssueNumber]).toEqual(['7', undefined])
})

it.each([
  {
    fault: 'git.resetWorktree',
    reason: 'Could not start: The worktree /trees/ada could not be reset: No route to host',
  },
  { fault: 'tracker.getIssue', reason: 'Failed to fetch issue 7: No route to host' },
  { fault: 'sdk.spawn', reason: 'Failed to start session: No route to host' },
] as const)('gives an issue back to the queue when $fault fails', async ({ fault, reason }) => {
  const stored = await openSession([{ id: 'ada', role: 'worker' }])
  mainProcess.answer(fault, () => Promise.reject(new Error('No route to host')))
  const target = { tabId: 'ada', tabName: 'ada', role: 'worker' }
  mainProcess.push('dispatch.onDirective', { type: 'launchOnTab', issueId: '7', issueNumber: 7, title: 'A', ...target })

  await expect.poll(() => sentTo('dispatch.clearPendingDirective')).toEqual([['7', 'failed']])
  expect(sentTo('sdk.spawn')).toHaveLength(fault === 'sdk.spawn' ? 1 : 0)
  const chat = chatOf('ada').join('\n')
  expect([chat.split('No route to host').length, chat]).toEqual([2, expect.stringContaining(reason)])
  expect(chat).toContain('Issue 7 waits in the queue again.')
  expect(getConversation('ada').messages.some(({ isLearning }) => isLearning)).toBe(false)
  expect(stored.get('ada')?.dispatchedIssueNumber).toBe('')
  handleTabClick({ id: 'ada' })
  expect(useTabs.getState().activeTabId).toBe('ada')
  const { idleTabsByRole, activeIssueIds } = buildCapacity(useTabs.getState(), true)
  expect([idleTabsByRole, activeIssueIds]).toEqual([{ worker: [{ id: 'ada', name: 'ada' }] }, []])
})

it.each([
  { obstacle: 'is too slow', result: { hasTimedOut: true, stderr: 'git checkout did not finish in time' } },
  { obstacle: 'is locked', result: { stderr: "Unable to create '/shop/.git/config.lock': File exists." } },
])('gives an issue back to the queue when git $obstacle for its branch', async ({ result }) => {
  await openSession([{ id: 'ada', role: 'worker' }])
  mainProcess.answer('startup.exec', (_cwd: string, _git: string, [subcommand]: string[]) =>
    subcommand === 'checkout' ? { stdout: '', exitCode: 1, ...result } : { stdout: '', stderr: '', exitCode: 0 },
  )
  const target = { tabId: 'ada', tabName: 'ada', role: 'worker' }
  mainProcess.push('dispatch.onDirective', { type: 'launchOnTab', issueId: '7', issueNumber: 7, title: 'A', ...target })

  await expect.poll(() => sentTo('dispatch.clearPendingDirective'), { timeout: 8000 }).toEqual([['7', 'failed']])
  expect(sentTo('sdk.spawn')).toEqual([])
  expect(chatOf('ada').join('\n')).toContain(`Failed to create task branch: ${result.stderr}`)
})

it('starts no agent when its issue was taken away while the worktree was prepared', async () => {
  const stored = await openSession([{ id: 'ada', role: 'worker' }])
  mainProcess.answer('dispatch.isStillQueued', () => false)
  const target = { tabId: 'ada', tabName: 'ada', role: 'worker' }
  mainProcess.push('dispatch.onDirective', { type: 'launchOnTab', issueId: '7', issueNumber: 7, title: 'A', ...target })

  await expect.poll(() => sentTo('dispatch.clearPendingDirective')).toEqual([['7', 'declined']])
  expect([sentTo('sdk.spawn'), stored.get('ada')?.dispatchedIssueNumber]).toEqual([[], ''])
  expect(chatOf('ada').at(-1)).toContain('Not started: issue 7 was taken from the queue')
})

it.each([
  { agent: 'a worker has claimed', status: 'In Progress', role: 'worker', isLive: true, isOver: true },
  { agent: 'a reviewer looks at again', status: 'AI Review', role: 'reviewer', isLive: true, isOver: false },
  { agent: 'a worker is to be resumed on', status: 'To Do', role: 'worker', isLive: false, isOver: false },
  { agent: 'a reviewer has just passed on', status: 'In Review', role: 'reviewer', isLive: true, isOver: false },
])('takes the issue that $agent from its open review: $isOver', ({ status, role, isLive, isOver }) => {
  useBoardStore.getState().setWorkflow(createWorkflow(), 'p')
  useBoardStore.setState({ items: [createBoardItem(7, status)] })
  onTestFinished(() => useBoardStore.setState(useBoardStore.getInitialState()))
  const issue = { dispatchedIssueNumber: '7' }
  const taker = tab('a', { role, ...issue, session: isLive ? { sdk: true } : undefined })
  follow([taker, tab('review', { role: 'admin', ...issue })])
  expect(findTab('review')?.dispatchedIssueNumber).toBe(isOver ? '' : '7')
})

it('says when an issue could not be queued', async () => {
  follow([])
  mainProcess.answer('dispatch.requestDispatch', () => ({ success: false }))
  await expect(dispatchIssue(7, 'Login', 'worker')).rejects.toThrow('Console')
  expect(useBoardStore.getState().queueingIssues.size).toBe(0)
})

it('moves an issue that is in none of the columns into the first one before it queues it', async () => {
  follow([tab('a')])
  const items = [createBoardItem(7, 'Blocked'), createBoardItem(8, 'AI Review')]
  useBoardStore.getState().setWorkflow(createWorkflow(), 'p')
  useBoardStore.setState({ items })
  onTestFinished(() => useBoardStore.setState(useBoardStore.getInitialState()))
  mainProcess.answer('dispatch.requestDispatch', () => ({ success: true }))
  mainProcess.answer('tracker.listBoardItems', () => items)
  mainProcess.answer('tracker.setIssueStatus', () => ({ 7: { success: true } }))
  for (const { number } of items) await dispatchIssue(number, '', 'worker')
  const moves = sent('tracker.setIssueStatus')
  expect(moves).toMatchObject([{ items: [{ issue_number: 7, status: 'To Do' }] }])
})

it('dispatches nothing while earlier sessions are being resumed', async () => {
  follow([tab('a')], false)
  await dispatchIssue(7, 'Login', 'worker')
  expect(sent('dispatch.requestDispatch')).toEqual([])
})
