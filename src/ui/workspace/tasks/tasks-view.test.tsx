// @vitest-environment happy-dom
import { Notifications } from '@mantine/notifications'
import type { BoardItem } from '@shared/issues'
import { act, fireEvent, screen, within } from '@testing-library/react'
import { useBoardStore } from '@ui/project/board/board-store'
import { useSettingsStore } from '@ui/project/settings-store'
import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { createAgentTab, createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { handleTaskDrop } from './drag/handle-task-drop'
import { TasksView, type TasksViewProps } from './tasks-view'

const epic = createBoardItem(3, 'In Progress', { title: 'Accounts', issuetype: 'Epic', labels: ['ivra'] })
const github = { provider: 'github', owner: { name: 'acme' }, repo: 'shop', projectNumber: 1 }

beforeEach(() => {
  mainProcess.answer('tracker.getDoneItems', () => [createBoardItem(8, 'Done', { title: 'Old' })])
  mainProcess.answer('tracker.getIssue', ({ issueNumber }) =>
    createBoardItem(issueNumber, 'To Do', { title: 'Basket' }),
  )
  useSettingsStore.setState({ global: null })
  useBoardStore.setState(useBoardStore.getInitialState())
  useBoardStore.getState().setWorkflow(createWorkflow(), 'p1')
  useBoardStore.setState({
    items: [createBoardItem(1), createBoardItem(2)],
    epics: [epic],
  })
})

const noTabs: Pick<TasksViewProps, 'tabs' | 'launchingTabIds'> = { tabs: [], launchingTabIds: new Set() }
const ignore = () => {}
const actions = {
  onTabClick: ignore,
  onOpenIssueInTracker: ignore,
  onDispatchIssue: ignore,
  onUnqueueIssue: ignore,
  onLaunchHumanReview: ignore,
  onResetOrphan: ignore,
  onStopSession: ignore,
  onCloseAdminTab: ignore,
  onViewEpic: ignore,
  onCreateTab: ignore,
  onNewAgent: ignore,
}
function View(props: Partial<TasksViewProps>) {
  const [selected, select] = useState<string | null>(null)
  return <TasksView {...noTabs} selectedIssue={selected} onSelectedIssueChange={select} {...actions} {...props} />
}
const columnNames = () => screen.getAllByRole('heading', { level: 2 }).map(({ textContent }) => textContent)

it("opens an issue's details and closes them again; an epic has a view of its own", async () => {
  const onViewEpic = vi.fn()
  renderPage(<View onViewEpic={onViewEpic} />)
  const card = screen.getByRole('button', { name: 'Issue 1' })
  fireEvent.click(card)
  await within(screen.getByRole('complementary')).findByText('Basket')
  fireEvent.click(screen.getByRole('button', { name: 'Accounts' }))
  expect(onViewEpic).toHaveBeenCalledWith('3')
  expect(screen.getByRole('complementary')).toBeTruthy()
  fireEvent.click(card)
  expect(screen.queryByRole('complementary')).toBeNull()
})

it('closes the details with Escape wherever the focus is, except when the key is meant for something else', async () => {
  renderPage(
    <>
      <a href="#row">Sidebar</a>
      <input aria-label="Search" />
      <div data-portal role="menu" />
      <View />
    </>,
  )
  const pressEscape = (target: Element) => {
    fireEvent.keyDown(target, { key: 'Escape' })
    return screen.queryByRole('complementary') !== null
  }
  fireEvent.click(screen.getByRole('button', { name: 'Issue 1' }))
  await within(screen.getByRole('complementary')).findByText('Basket')
  expect([screen.getByRole('textbox'), screen.getByRole('menu')].map(pressEscape)).toEqual([true, true])
  expect(pressEscape(screen.getByText('Sidebar'))).toBe(false)
})

it('shows the done issues of the local tracker, and the list in either order', async () => {
  renderPage(<View />)
  const names = ['To Do', 'Work in Progress', 'AI Review', 'Ready for Review']
  await screen.findByText('Old')
  expect(columnNames()).toEqual([...names, 'Done'])

  act(() => useSettingsStore.setState({ global: { tasksViewMode: 'list', tasksSortByPriority: true } as never }))
  expect(columnNames()).toEqual([...names.toReversed(), 'Done'])
  const toDo = within(screen.getByRole('region', { name: 'To Do' }))
  expect(toDo.getAllByText(/^Issue/).map(({ textContent }) => textContent)).toEqual(['Issue 2', 'Issue 1'])

  act(() => useBoardStore.getState().setWorkflow(createWorkflow({ tracker: github }), 'p1'))
  expect(columnNames()).toEqual(names.toReversed())
})

it('does not offer to start an issue that is being queued, until that has failed', () => {
  renderPage(<View />)
  const issue = within(document.querySelector<HTMLElement>('[data-card="issue-1"]') as HTMLElement)
  act(() => useBoardStore.getState().addQueueing('1'))
  issue.getByText('Queueing…')
  expect(issue.queryByRole('button', { name: 'Start' })).toBeNull()
  expect(screen.getAllByRole('button', { name: 'Start' })).toHaveLength(1)
  act(() => useBoardStore.getState().removeQueueing('1'))
  issue.getByRole('button', { name: 'Start' })
})

it('keeps the focus on a card whose review is being started', async () => {
  useBoardStore.setState({ items: [createBoardItem(1, 'In Review')] })
  renderPage(<View />)
  act(() => screen.getByRole('button', { name: 'Review' }).focus())
  act(() => useBoardStore.setState({ startingReviews: new Set(['1']) }))
  await expect.poll(() => document.activeElement?.textContent).toBe('Issue 1')
})

it('says that a colleague has closed an issue, also in place of "Queued"', () => {
  useBoardStore.getState().setWorkflow(createWorkflow({ tracker: github }), 'p1')
  const closed: Partial<BoardItem> = { labels: ['ivra'], is_closed: true }
  useBoardStore.setState({ items: [createBoardItem(1, 'To Do', closed), createBoardItem(2, 'In Review', closed)] })
  renderPage(<View />)
  expect([screen.getAllByText('Closed on GitHub').length, screen.queryByText('Queued')]).toEqual([2, null])
})

it('shows the empty state only once the board has loaded without issues and no agent has one', async () => {
  mainProcess.answer('tracker.getDoneItems', () => [])
  useBoardStore.setState({ items: [], epics: [], loading: true })
  const onNewAgent = vi.fn()
  const expectNone = async () => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(screen.queryByText("Let's get started")).toBeNull()
  }
  const { rerender } = renderPage(<View onNewAgent={onNewAgent} />)
  await expectNone()

  rerender(<View onNewAgent={onNewAgent} tabs={[createAgentTab('Ada', 'worker', { dispatchedIssueNumber: '7' })]} />)
  act(() => useBoardStore.setState({ loading: false }))
  await expectNone()

  rerender(<View onNewAgent={onNewAgent} />)
  fireEvent.click(await screen.findByRole('button', { name: 'New Task' }))
  expect(onNewAgent).toHaveBeenCalledOnce()
})

it('says why an issue could not be moved', async () => {
  renderPage(<Notifications />)
  mainProcess.answer('tracker.setIssueStatus', () => ({ 1: { success: false, error: 'You may only read here.' } }))
  await act(() => handleTaskDrop({ groupKey: 'worker', issueNumber: 1, title: 'Issue 1' }, { column: 'done' }, ignore))
  await screen.findByText('You may only read here.')
  expect(useBoardStore.getState().items[0]?.status).toBe('To Do')
})
