// @vitest-environment happy-dom
import { act, screen } from '@testing-library/react'
import { useBoardStore } from '@ui/project/board/board-store'
import { useState } from 'react'
import { beforeEach, expect, it } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { IssueDetailPanel } from './issue-detail-panel'
import { type Tasks, TasksContext } from './tasks-context'

interface Shown {
  issueNumber: string
  provider?: 'local' | 'github'
}
/**
 * Set each time `Panel` renders, so it works only after `renderPage`. It changes the props of the
 * mounted panel, which a second render would not test.
 */
let show: (shown: Shown) => void
function Panel(first: Shown) {
  const [{ issueNumber, provider = 'local' }, setShown] = useState(first)
  show = (shown) => act(() => setShown(shown))
  // Holds just what these tests need of the context, hence the cast. The label matches one of the
  // labels that `issue` gives, which is the one to be hidden.
  const tasks = { trackerParams: { provider, label: 'ivra' }, statusColors: new Map(), onOpenIssueInTracker() {} }
  return (
    <TasksContext value={tasks as unknown as Tasks}>
      <IssueDetailPanel issueNumber={issueNumber} onClose={() => {}} />
    </TasksContext>
  )
}
const issue = (number: number, title: string) => createBoardItem(number, 'To Do', { title, labels: ['ivra', 'bug'] })

beforeEach(() => {
  useBoardStore.getState().setWorkflow(createWorkflow(), 'p1')
  useBoardStore.setState({ items: [issue(3, 'Basket'), issue(4, 'Search')] })
  // The default for tests that are not about comments; the others replace this answer.
  mainProcess.answer('tracker.listIssueComments', () => [])
})

it('never shows an issue under the number of another one', async () => {
  // Keeps the resolver of each request by issue number, so the test decides which answer comes
  // first.
  const answers = new Map<number, (issue: unknown) => void>()
  mainProcess.answer('tracker.getIssue', ({ issueNumber }) => new Promise((answer) => answers.set(issueNumber, answer)))
  renderPage(<Panel issueNumber="3" />)
  show({ issueNumber: '4' })
  await act(async () => answers.get(4)?.(issue(4, 'Search')))
  // The answer for issue 3 arrives last, when the panel has already moved on to 4, and must not
  // replace its title.
  await act(async () => answers.get(3)?.(issue(3, 'Basket')))
  expect(screen.getByRole('heading', { level: 2 }).textContent).toBe('Search')
})

it('hides the dispatch label, and the link to a tracker without web pages', async () => {
  mainProcess.answer('tracker.getIssue', () => issue(3, 'Basket'))
  renderPage(<Panel issueNumber="3" />)
  await screen.findByText('No comments yet')
  // `expect.anything()` matches whatever is not null, so "bug" has to be there and "ivra" has to
  // be missing.
  expect([screen.queryByText('bug'), screen.queryByText('ivra')]).toEqual([expect.anything(), null])
  expect(screen.queryByRole('button', { name: 'Open in tracker' })).toBeNull()
  // The number stays the same, so the panel is not mounted anew and only the provider makes the
  // button appear.
  show({ issueNumber: '3', provider: 'github' })
  expect(screen.getByRole('button', { name: 'Open in tracker' })).toBeTruthy()
})

it('follows the board, and tells what could not be read', async () => {
  let title = 'Basket'
  mainProcess.answer('tracker.getIssue', () => issue(3, title))
  mainProcess.answer('tracker.listIssueComments', () => Promise.reject(new Error('Too many requests')))
  renderPage(<Panel issueNumber="3" />)
  await screen.findByText('Too many requests')

  // The answer reads this variable when it is called, so the next request gets the new title.
  title = 'Basket with prices'
  // Moving the issue on the board is the only trigger here: the new title can appear only if the
  // panel reads the issue again.
  act(() => useBoardStore.getState().moveItem('3', 'In Progress'))
  await screen.findByRole('heading', { name: title })

  // The message carries a marker and the number in front; only the text after the second colon may
  // reach the user.
  mainProcess.answer('tracker.getIssue', () => Promise.reject(new Error('__ISSUE_NOT_FOUND__:9:Issue 9 not found')))
  show({ issueNumber: '9' })
  await screen.findByText('Issue 9 not found')
})

it('reads the times of the local tracker as UTC', async () => {
  const createdAt = '2026-05-14 09:05:00'
  mainProcess.answer('tracker.getIssue', () => issue(3, 'Basket'))
  // An empty author is allowed, and the comment must still show its body and time.
  mainProcess.answer('tracker.listIssueComments', () => [{ id: '1', author: '', createdAt, body: 'Good' }])
  renderPage(<Panel issueNumber="3" />)
  await screen.findByText('Good')
  // The space became a T and a Z was added; the hour itself must not shift with the zone of the
  // machine.
  expect(document.querySelector('time')?.dateTime).toBe('2026-05-14T09:05:00Z')
})
