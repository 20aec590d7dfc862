import { expect, it } from 'vitest'
import { createAgentTab, createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { computeQueueState } from './queue-state'

it('lists the issues that wait in each queue, first those of its first status', () => {
  const entries = (...statuses: string[]) => ({ entries: statuses.map((status) => ({ status })) })
  const workflow = createWorkflow({ queue: { worker: entries('in_review', 'ready'), planner: entries('done') } })
  const items = [createBoardItem(1), createBoardItem(2), createBoardItem(3, 'AI Review'), createBoardItem(4)]
  const queues = computeQueueState({ workflow, items }, new Map([[2, createAgentTab('Ada', 'worker')]]))
  expect(Object.entries(queues).map(([key, issues]) => [key, issues.map(({ id }) => id)])).toEqual([
    ['worker', ['3', '1', '4']],
    ['planner', []],
  ])
})
