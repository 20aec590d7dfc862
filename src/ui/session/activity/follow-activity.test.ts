// @vitest-environment happy-dom
import { type AgentTab, useBoardStore } from '@ui/project'
import { beforeEach, expect, it } from 'vitest'
import { createAgentTab, createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { patchTab, useTabs } from '../tabs'
import { useAgentTabsStore } from './activity-log'
import { followActivity } from './follow-activity'

const status = (message: string, more = {}) => ({ lastStatusUpdate: JSON.stringify({ message, ...more }) })
const log = () => useAgentTabsStore.getState().activityLog
const messages = () => log().map(({ message }) => message)

function load(...tabs: AgentTab[]) {
  useTabs.setState({ tabs })
  useTabs.setState({ loading: false })
}

beforeEach(() => {
  useTabs.setState(useTabs.getInitialState())
  useBoardStore.setState(useBoardStore.getInitialState())
  useAgentTabsStore.setState({ activityLog: [] })
  return followActivity()
})

const live = { session: { sdk: true } }
const login = { dispatchedIssueNumber: '7', dispatchedIssueTitle: 'Login' }
it.each<[role: string, before: Partial<AgentTab>, change: Partial<AgentTab>, messages: string[]]>([
  ['worker', {}, { ...live, ...login, command: 'work' }, ['Ada session started', 'Ada started work on #7 — Login']],
  ['worker', {}, login, ['#7 dispatched to Ada — Login']],
  ['worker', login, { dispatchedIssueNumber: '8', name: 'Bob', notificationState: undefined }, []],
  ['worker', live, { session: undefined }, ['Ada session ended']],
  ['worker', live, { session: undefined, isCompleted: true, notificationState: 'idle_prompt', ...status('Bye') }, []],
  ['admin', {}, { isCompleted: true, name: 'Plan' }, ['Plan completed', 'Ada renamed to Plan']],
  ['worker', {}, { notificationState: 'permission_prompt' }, ['Ada waits for your approval']],
  ['worker', { notificationState: 'permission_prompt' }, { notificationState: undefined }, ['Ada attention resolved']],
  ['worker', { notificationState: 'structured_choice' }, { notificationState: undefined }, []],
  [
    'admin',
    {},
    { notificationState: 'turn_failed', ...status('Interrupted') },
    ['Ada needs attention', 'Ada: Interrupted'],
  ],
  ['worker', {}, status('Testing'), ['Ada: Testing']],
  ['worker', {}, status('creating PR #42'), ['Ada created a PR']],
  ['worker', {}, status('Edited a.ts', { hide_from_activity: true }), []],
  ['worker', status('Testing'), status('Testing', { updatedAt: 'later' }), []],
  ['worker', { gitBranch: 'main' }, { gitBranch: 'fix' }, ['Ada switched to fix']],
])('a %s tab with %j that changes to %j logs %j', (role, before, change, expected) => {
  load(createAgentTab('Ada', role, before))
  patchTab('Ada', change)
  expect(messages()).toEqual(expected)
})

it('names the agent of a rejection by its issue, and offers only command tabs for closing', () => {
  load(createAgentTab('Ada', 'reviewer', login), createAgentTab('Plan', 'admin'))
  for (const issueNumber of [7, 8]) {
    mainProcess.push('onIvraEvent', {
      tabId: '',
      type: 'ivra.v1.issueRejected',
      body: { issueNumber, reason: 'No tests' },
    })
  }
  for (const tabId of ['Ada', 'Plan'])
    mainProcess.push('onIvraEvent', { tabId, type: 'ivra.v1.readyToClose', body: {} })
  expect(log().map(({ tabId, message }) => [tabId, message])).toEqual([
    ['Ada', 'Ada rejected #7: No tests'],
    ['', 'Unknown agent rejected #8: No tests'],
    ['Plan', 'Plan is ready to close'],
  ])
})

it('logs the growth of queues after the first successful fetch', () => {
  const waiting = [createBoardItem(1), createBoardItem(2, 'In Review')]
  useBoardStore.getState().setWorkflow(createWorkflow())
  for (const answer of [{ error: 'Offline' }, { items: waiting }]) {
    useBoardStore.setState({ loading: true, error: null })
    useBoardStore.setState({ loading: false, ...answer })
  }
  const added = [
    createBoardItem(3),
    createBoardItem(4),
    createBoardItem(5, 'In Review'),
    createBoardItem(6, 'In Progress'),
  ]
  useBoardStore.setState({ items: [...waiting, ...added] })

  expect(messages().toSorted()).toEqual(['1 issue ready for review', '2 new issues available for code agent queue'])
  expect(log().find(({ data }) => data)?.data).toEqual([{ id: '5', title: 'Issue 5' }])
})

it('keeps the newest 500 entries', () => {
  load(createAgentTab('Ada', 'worker'))
  for (let step = 1; step <= 501; step++) patchTab('Ada', status(`${step}`))
  expect([log().length, messages()[0]]).toEqual([500, 'Ada: 2'])
})
