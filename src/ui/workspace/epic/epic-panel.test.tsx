// @vitest-environment happy-dom
import { screen } from '@testing-library/react'
import { useBoardStore } from '@ui/project/board/board-store'
import { expect, it } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import EpicPanel from './epic-panel'

const tracker = { provider: 'jira', jira: { site: 'acme.atlassian.net', projectKey: 'SHOP' } }

it('shows also the finished sub-issues that the board does not list', async () => {
  const closed = { state: 'CLOSED', title: 'Basket' }
  mainProcess.answer('tracker.getChildIssueStates', () => [
    { ...closed, number: 2 },
    { ...closed, number: 3 },
    { ...closed, number: 0, title: 'Of another project' },
    { number: 4, state: 'OPEN', title: "A colleague's" },
  ])
  useBoardStore.getState().setWorkflow(createWorkflow({ tracker }), 'p1')
  useBoardStore.setState({ items: [createBoardItem(2, 'AI Review', { key: 'SHOP-2', parent_number: 1 })] })

  renderPage(<EpicPanel epicNumber={1} />)
  await screen.findByRole('region', { name: 'Done' })
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual([
    'SHOP-2 Issue 2',
    'SHOP-3 Basket',
  ])
})

it('lists hundreds of finished sub-issues, but asks for the blockers of a few only', async () => {
  const closed = Array.from({ length: 200 }, (_, index) => ({ number: index + 2, state: 'CLOSED', title: 'Basket' }))
  const asked: number[] = []
  mainProcess.answer('tracker.getChildIssueStates', () => closed)
  mainProcess.answer('tracker.getBlockerNumbers', ({ issueNumber }) => {
    asked.push(issueNumber)
    return []
  })
  useBoardStore.getState().setWorkflow(createWorkflow({ tracker }), 'p1')
  useBoardStore.setState({ items: [createBoardItem(300, 'To Do', { parent_number: 1 })] })

  renderPage(<EpicPanel epicNumber={1} />)
  await expect.poll(() => screen.getAllByRole('button').length).toBe(201)
  await expect.poll(() => asked.length).toBe(31)
  expect(asked[0]).toBe(300)
})
