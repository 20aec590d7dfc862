import { expect, it } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { buildQueueGroups, computeQueueGroupCounts } from './queue-groups'

const queue = (...statuses: string[]) => ({ entries: statuses.map((status) => ({ status })) })

it.each<{ name: string; queues?: Record<string, ReturnType<typeof queue>>; columns: string[] }>([
  { name: 'the default', columns: ['worker', 'in_progress', 'reviewer', 'human-review', 'done'] },
  { name: 'a queue that holds finished issues', queues: { worker: queue('ready', 'done') }, columns: ['worker'] },
  { name: 'a queue that is no column', queues: { planner: queue('done') }, columns: ['done'] },
  { name: 'a status that does not exist', queues: { worker: queue('gone'), reviewer: queue() }, columns: ['done'] },
])('makes columns of $name', ({ queues, columns }) => {
  const groups = buildQueueGroups(createWorkflow(queues && { queue: queues }))
  expect(groups.map(({ key }) => key)).toEqual(columns)
})

it('counts issues where they are shown', () => {
  const workflow = createWorkflow()
  const counts = computeQueueGroupCounts({
    queueGroups: buildQueueGroups(workflow),
    trackerParams: { label: 'ivra' },
    items: [
      createBoardItem(1),
      createBoardItem(2, 'To Do', { labels: ['ivra'] }),
      createBoardItem(3, 'AI Review'),
      createBoardItem(5, 'Unknown'),
    ],
    epics: [createBoardItem(6, 'In Review')],
  })
  expect(counts).toEqual({ worker: 2, in_progress: 1, reviewer: 1, 'human-review': 1, done: 0 })
})
