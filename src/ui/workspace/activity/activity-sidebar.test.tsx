// @vitest-environment happy-dom
import { formatTimeAgo } from '@shared/format-timestamp'
import { act, fireEvent, screen } from '@testing-library/react'
import { useAgentTabsStore } from '@ui/session/activity'
import { type AgentQuestion, answerSdkQuestion } from '@ui/session/conversation'
import { findTab, useTabs } from '@ui/session/tabs'
import { beforeEach, expect, it } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { followTabs, sentTo } from '../../../../test/builders/conversation'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { ActivitySidebar } from './activity-sidebar'

const click = (name: string | RegExp, index = 0) =>
  fireEvent.click(screen.getAllByRole('button', { name })[index] as HTMLElement)
const which = (labels: string[]): AgentQuestion => ({
  question: 'Which?',
  options: labels.map((label) => ({ label })),
})
const ask = (tabId: string, ...questions: AgentQuestion[]) =>
  act(() => mainProcess.push('sdk.onQuestion', { tabId, id: tabId, questions }))

beforeEach(() => {
  followTabs(createAgentTab('Ada', 'worker', { session: { sdk: true } }), createAgentTab('Plan', 'admin'))
  useAgentTabsStore.setState({ activityLog: [] })
  renderPage(<ActivitySidebar />)
})

it('decides approvals without opening their tab', () => {
  for (const toolUseID of ['1', '2', '3']) {
    act(() =>
      mainProcess.push('sdk.onToolApproval', {
        tabId: 'Ada',
        toolName: 'Bash',
        toolUseID,
        input: { command: `make ${toolUseID}` },
      }),
    )
  }
  expect(screen.getAllByRole('listitem')[1]?.textContent).toContain('2 of 3Run command: make 2')
  click('Always allow', 1)
  click('Deny')
  expect(screen.queryByText('1 of 1')).toBeNull()
  // The second click of a double click.
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }), { detail: 2 })
  expect(sentTo('sdk.approve')).toHaveLength(2)
  click('Allow once')

  expect(sentTo('sdk.approve')).toMatchObject([
    ['Ada', '2', { behavior: 'allow', alwaysAllow: true }],
    ['Ada', '1', { behavior: 'deny' }],
    ['Ada', '3', { behavior: 'allow', alwaysAllow: false }],
  ])
  expect(useTabs.getState().activeTabId).toBe('')
  screen.getByText('Waiting for activity…')
})

it('answers a question with a button or from a list, and opens the tab for another answer', () => {
  ask('Ada', which(['A', 'B', 'C']))
  click('B')
  expect(screen.getByRole('button', { pressed: true }).textContent).toBe('B')
  expect(screen.queryByText('Other…')).toBeNull()

  ask('Ada', which(['A', 'B', 'C', 'D', 'D']))
  fireEvent.click(screen.getByPlaceholderText('Select…'))
  fireEvent.click(screen.getByRole('option', { name: 'D' }))

  ask('Ada', which(['A']))
  click('Other…')
  expect(sentTo('sdk.answer').map(([, , answers]) => answers)).toEqual([{ 'Which?': 'B' }, { 'Which?': 'D' }])
  expect(useTabs.getState().activeTabId).toBe('Ada')
  // It still waits for the typed answer.
  click('A')
  expect(sentTo('sdk.answer')).toHaveLength(3)
})

it.each([
  { asked: [which(['A']), which(['B'])], label: 'Answer 2 questions…' },
  { asked: [{ ...which(['A']), multiSelect: true }], label: 'Answer…' },
  { asked: [which([])], label: 'Answer…' },
])('opens the tab for $asked, which one option cannot answer', ({ asked, label }) => {
  ask('Ada', ...asked)
  expect(screen.queryByText('A')).toBeNull()
  click(label)
  expect([sentTo('sdk.answer'), useTabs.getState().activeTabId]).toEqual([[], 'Ada'])
  act(() => answerSdkQuestion('Ada', { 'Which?': 'A' }))
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Answered' }).disabled).toBe(true)
})

it('closes only command tabs, and lists the first three issues that wait for a review', async () => {
  const data = ['1', '2', '3', '4', '5'].map((id) => ({ id, title: `Issue ${id}` }))
  act(() =>
    useAgentTabsStore.getState().appendActivity([
      { category: 'tabs', type: 'agent_completed', message: 'Ada completed', tabId: 'Ada' },
      { category: 'tabs', type: 'agent_completed', message: 'Plan completed', tabId: 'Plan' },
      { category: 'queues', type: 'human_review_ready', message: '5 issues ready for review', data },
    ]),
  )
  const labels = screen.getAllByRole('button').map(({ textContent }) => textContent?.replace('just now', ''))
  expect(labels).toEqual(['Ada completed', 'Plan completed', 'Close Tab', 'Issue 1', 'Issue 2', 'Issue 3', '2 more…'])
  click('Close Tab')
  await expect.poll(() => [findTab('Plan'), screen.queryByText('Close Tab')]).toEqual([undefined, null])
})

it('words how long ago something happened', () => {
  const texts = [59, 60, 3599, 3600, 25 * 3600].map((seconds) =>
    formatTimeAgo(new Date(0).toISOString(), seconds * 1000),
  )
  expect(texts).toEqual(['just now', '1m ago', '59m ago', '1h ago', '1d ago'])
})
