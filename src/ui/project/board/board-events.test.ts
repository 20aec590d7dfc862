// @vitest-environment happy-dom
import { create } from '@bufbuild/protobuf'
import { RepositorySchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useCustomWorkflowStore } from '../custom-workflow-store'
import { useSettingsStore } from '../settings-store'
import { followBoardEvents } from './board-events'
import { useBoardStore } from './board-store'

const board = useBoardStore.getState
const push = (name: string, body: Record<string, unknown> = {}) =>
  mainProcess.push('onIvraEvent', { tabId: '', type: `ivra.v1.${name}`, body })

let stop = () => {}
beforeEach(() => {
  useSettingsStore.getState().loadRepoSettings(create(RepositorySchema, { id: 'p1', hasEverCreatedIssue: true }))
  useBoardStore.setState(useBoardStore.getInitialState())
  board().setWorkflow(createWorkflow(), 'p1')
  useBoardStore.setState({ items: [createBoardItem(1), createBoardItem(2)] })
  mainProcess.answer('tracker.getDoneItems', () => [])
  stop = followBoardEvents()
})
afterEach(() => stop())

it('moves and labels the cards that agents move and label', () => {
  push('issueStatusChanged', { items: [1, 2].map((issueNumber) => ({ issueNumber, newStatus: 'In Progress' })) })
  push('issueLabeled', { issueNumber: 2, labels: ['ivra'] })
  expect(board().items).toMatchObject([
    { status: 'In Progress', labels: [] },
    { status: 'In Progress', labels: ['ivra'] },
  ])

  const before = board()
  for (const type of ['issueStatusChanged', 'issueLabeled', 'issueForwarded', 'toString']) push(type)
  expect(board()).toBe(before)
  stop()
  push('issueStatusChanged', { items: [{ issueNumber: 1, newStatus: 'Done' }] })
  expect(board()).toBe(before)
})

it('fetches an issue that moves into a status of the board', async () => {
  mainProcess.answer('tracker.listBoardItems', () => [createBoardItem(9)])
  push('issueStatusChanged', { items: [{ issueNumber: 9, newStatus: 'To Do' }] })
  await expect.poll(() => board().items).toEqual([createBoardItem(9)])
})

it('shows an issue that an agent closes among the finished ones', async () => {
  mainProcess.answer('tracker.listBoardItems', () => [createBoardItem(2)])
  mainProcess.answer('tracker.getDoneItems', () => [createBoardItem(1, 'Done')])
  push('boardChanged')
  await expect.poll(() => board().doneItems).toEqual([createBoardItem(1, 'Done')])
  expect(board().items).toEqual([createBoardItem(2)])
})

it('fetches the board once more, however many issues agents create meanwhile', async () => {
  const answers: (() => void)[] = []
  const issues: ReturnType<typeof createBoardItem>[] = []
  mainProcess.answer('tracker.listBoardItems', () => {
    const known = [...issues]
    return new Promise((resolve) => answers.push(() => resolve(known)))
  })
  for (const number of [1, 2, 3]) {
    issues.push(createBoardItem(number))
    push('boardChanged')
  }
  answers[0]?.()
  await expect.poll(() => answers.length).toBe(2)
  answers[1]?.()
  await expect.poll(() => board().items).toEqual(issues)
  expect(answers).toHaveLength(2)
})

it("takes over a new workflow of its own project, and no other project's", () => {
  const workflow = createWorkflow({ statuses: [{ id: 'done', name: 'Shipped' }] })
  const customWorkflows = { categories: { docs: { name: 'Docs', workflows: { notes: { name: 'Notes' } } } } }
  push('workflowReloaded', { repositoryWindowId: 'p2', workflow, customWorkflows })
  expect(board().boardStatuses).toHaveLength(4)

  push('workflowReloaded', { repositoryWindowId: 'p1', workflow, customWorkflows })
  expect(board().queueGroups).toMatchObject([{ key: 'done', statusNames: ['Shipped'] }])
  expect(useCustomWorkflowStore.getState()).toMatchObject({
    isEmpty: false,
    hasMultipleCategories: false,
    flatWorkflows: [{ categoryName: 'Docs', workflowKey: 'notes', workflow: { name: 'Notes' } }],
  })
})
