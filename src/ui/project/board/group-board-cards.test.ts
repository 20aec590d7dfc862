import type { BoardItem } from '@shared/issues'
import { expect, it } from 'vitest'
import { createAgentTab, createBoardItem, createWorkflow } from '../../../../test/builders/board'
import type { AgentTab } from '../agent-tab'
import type { BoardCard } from './board-card'
import { createCardGrouping } from './card-grouping'
import { type CardSources, groupBoardCards } from './group-board-cards'
import { buildQueueGroups, buildRoleHomeStatuses } from './queue-groups'

const workflow = createWorkflow()
const labels = ['ivra']
const session = { sdk: true }

const sources = (board: Partial<CardSources>): CardSources => ({
  items: [],
  epics: [],
  tabs: [],
  launchingTabIds: new Set(),
  queueGroups: buildQueueGroups(workflow),
  roleHomeStatuses: buildRoleHomeStatuses(workflow),
  showIdleAgents: true,
  wipSessionTabIds: new Set(),
  dispatchLabel: 'ivra',
  givenUp: new Map(),
  ...board,
})

/** "issue 1", "combined 1 Ada inflight", "agent-idle Ada" by column, without the empty ones. */
function columnsOf(board: Partial<CardSources>) {
  const describe = (card: BoardCard) => {
    const parts = [card.kind, 'item' in card && card.item.number, 'agent' in card && card.agent.id]
    const marks = [
      'inflight',
      'isStarting',
      'dispatchQueued',
      'subIssueCount',
      'hasQueuedSubIssues',
      'isOffBoard',
      'isPaired',
      'givenUpBecause',
    ].filter((mark) => mark in card)
    return [...parts, ...marks].filter(Boolean).join(' ')
  }
  const { grouped } = groupBoardCards(sources(board))
  const columns = Object.entries(grouped).map(([key, cards]) => [key, cards.map(describe)] as const)
  return Object.fromEntries(columns.filter(([, cards]) => cards.length > 0))
}

const worker = (id: string, issue = '', fields: Partial<AgentTab> = {}) =>
  createAgentTab(id, 'worker', { dispatchedIssueNumber: issue, ...fields })
const command = (id: string, issue = '') => createAgentTab(id, 'admin', { dispatchedIssueNumber: issue })
const epic = (number: number, fields: Partial<BoardItem> = {}) =>
  createBoardItem(number, 'To Do', { issuetype: 'Epic', ...fields })

it.each<{ name: string; board: Partial<CardSources>; columns: Record<string, string[]> }>([
  {
    name: 'a worker that has not claimed its issue yet',
    board: { items: [createBoardItem(1, 'To Do', { labels })], tabs: [worker('Ada', '1', { session })] },
    columns: { in_progress: ['combined 1 Ada inflight'] },
  },
  {
    name: 'a worker with its issue, and one whose issue still waits',
    board: {
      items: [createBoardItem(1, 'In Progress'), createBoardItem(2)],
      tabs: [worker('Ada', '1'), worker('Bob', '2')],
    },
    columns: { worker: ['issue 2'], in_progress: ['combined 1 Ada', 'agent-idle Bob'] },
  },
  {
    name: 'a worker that is resumed before the board has been fetched',
    board: { tabs: [worker('Ada', '1'), worker('Bob')], launchingTabIds: new Set(['Ada']) },
    columns: { in_progress: ['agent-idle Ada isStarting', 'agent-idle Bob'] },
  },
  {
    name: 'a worker that hands its issue over to review',
    board: { items: [createBoardItem(1, 'AI Review')], tabs: [worker('Ada', '1', { session })] },
    columns: { reviewer: ['combined 1 Ada inflight'] },
  },
  {
    name: 'a worker whose issue a person reviews already',
    board: {
      items: [createBoardItem(1, 'In Review')],
      tabs: [worker('Ada', '1', { session }), command('Review', '1')],
    },
    columns: { in_progress: ['agent-idle Ada'], 'human-review': ['combined 1 Review'] },
  },
  {
    name: 'issues that a review has sent back like any others',
    board: {
      items: [createBoardItem(1, 'To Do', { labels }), createBoardItem(2, 'AI Review'), createBoardItem(3)],
      tabs: [command('One', '1'), command('Two', '2'), command('Three', '3'), worker('Ada', '3', { session })],
    },
    columns: {
      in_progress: ['issue 1 dispatchQueued', 'combined 3 Ada inflight'],
      reviewer: ['issue 2'],
      'human-review': ['agent-idle One', 'agent-idle Two', 'agent-idle Three'],
    },
  },
  {
    name: 'a review that is still open while agents have its issue again',
    board: {
      items: [createBoardItem(1, 'In Progress'), createBoardItem(2, 'In Review')],
      tabs: [{ ...command('Old'), command: 'human-review' }, command('New', '2')],
    },
    columns: { in_progress: ['issue 1'], 'human-review': ['combined 2 New', 'agent-idle Old'] },
  },
  {
    name: 'why an issue waits for the user, until it is queued again',
    board: {
      items: [createBoardItem(1), createBoardItem(2, 'To Do', { labels })],
      givenUp: new Map([1, 2].map((number) => [number, 'Sent back'])),
    },
    columns: { worker: ['issue 1 givenUpBecause'], in_progress: ['issue 2 dispatchQueued'] },
  },
  {
    name: 'an issue only with the worker that has it, not with the one that could not be resumed',
    board: {
      items: [createBoardItem(1, 'In Progress')],
      tabs: [worker('Ada', '1'), worker('Bob', '1', { session })],
    },
    columns: { in_progress: ['agent-idle Ada', 'combined 1 Bob'] },
  },
  {
    name: 'the issue of a pairing session with a pull request, and one that a session without it has created',
    board: {
      items: [createBoardItem(1, 'In Progress'), createBoardItem(2, 'In Progress')],
      tabs: [
        { ...command('Pair'), lastCreatedIssue: { number: 1, title: '' }, pullRequest: { number: 5, url: '' } },
        { ...command('Other'), lastCreatedIssue: { number: 2, title: '' } },
      ],
      wipSessionTabIds: new Set(['Pair', 'Other']),
    },
    columns: { in_progress: ['ephemeral Pair', 'ephemeral Other', 'issue 1 isPaired', 'issue 2'] },
  },
  {
    name: 'a worker and a reviewer that are being started',
    board: {
      items: [createBoardItem(2), createBoardItem(3, 'AI Review')],
      tabs: [worker('Bob', '2'), createAgentTab('Rex', 'reviewer', { dispatchedIssueNumber: '3' })],
      launchingTabIds: new Set(['Bob', 'Rex']),
    },
    columns: {
      in_progress: ['combined 2 Bob inflight isStarting'],
      reviewer: ['combined 3 Rex isStarting'],
    },
  },
  {
    name: 'queued issues before those that lie, and workers in their own order',
    board: {
      items: [createBoardItem(1, 'In Progress'), createBoardItem(2, 'To Do', { labels })],
      tabs: [worker('Bob', '', { sortOrder: 1 }), worker('Ada')],
    },
    columns: { in_progress: ['issue 2 dispatchQueued', 'issue 1', 'agent-idle Ada', 'agent-idle Bob'] },
  },
  {
    name: 'a queued epic in place of its sub-issues',
    board: {
      epics: [epic(1, { labels }), epic(9)],
      items: [2, 3].map((number) => createBoardItem(number, 'To Do', { parent_number: 1 })),
    },
    columns: { in_progress: ['epic 1 subIssueCount'] },
  },
  {
    name: 'the sub-issues of an epic once one of them has moved',
    board: {
      epics: [epic(1)],
      items: ['To Do', 'In Review'].map((status, index) => createBoardItem(index + 2, status, { parent_number: 1 })),
    },
    columns: { worker: ['epic 1', 'issue 2'], 'human-review': ['issue 3'] },
  },
  {
    name: 'an epic whose sub-issues wait for agents, except for those that agents have',
    board: {
      epics: [epic(1, { labels }), epic(2, { labels, status: 'In Progress' })],
      items: [
        createBoardItem(3, 'AI Review', { parent_number: 1, labels }),
        createBoardItem(4, 'To Do', { parent_number: 2, labels }),
      ],
      tabs: [worker('Ada', '4', { session })],
    },
    columns: { in_progress: ['epic 2', 'epic 1 hasQueuedSubIssues', 'combined 4 Ada inflight'], reviewer: ['issue 3'] },
  },
  {
    name: 'reviews in board order, then those whose issue is gone, also without idle agents',
    board: {
      showIdleAgents: false,
      items: [createBoardItem(3, 'In Review'), createBoardItem(2, 'In Review'), createBoardItem(4, 'Done')],
      tabs: [command('Gone', '9'), command('Finished', '4'), command('Review', '2'), worker('Ada')],
    },
    columns: {
      'human-review': ['issue 3', 'combined 2 Review', 'agent-idle Gone', 'agent-idle Finished'],
    },
  },
  {
    name: 'issues whose status no column has',
    board: {
      items: [createBoardItem(1), createBoardItem(2, 'Blocked', { labels })],
      epics: [epic(3, { status: 'Old' })],
    },
    columns: { worker: ['epic 3', 'issue 1', 'issue 2 isOffBoard'] },
  },
  {
    name: 'collaborations that have written something',
    board: { tabs: [command('Draft'), command('Talk')], wipSessionTabIds: new Set(['Draft']) },
    columns: { in_progress: ['ephemeral Draft'] },
  },
])('shows $name', ({ board, columns }) => {
  expect(columnsOf(board)).toEqual(columns)
})

it("lets an epic start the sub-issues that wait without a label, whatever the tracker's statuses are called", () => {
  const statuses = workflow.statuses.map((status) => (status.id === 'ready' ? { ...status, name: 'Todo' } : status))
  const renamed = createWorkflow({ statuses })
  const stopped = ['Todo', 'AI Review', 'In Progress'].map((status, index) =>
    createBoardItem(index + 2, status, { parent_number: 1 }),
  )
  const { grouped } = groupBoardCards(
    sources({
      queueGroups: buildQueueGroups(renamed),
      roleHomeStatuses: buildRoleHomeStatuses(renamed),
      epics: [epic(1, { labels, status: 'In Progress' })],
      items: [...stopped, createBoardItem(5, 'Todo', { parent_number: 99 })],
    }),
  )
  expect(grouped.in_progress?.[0]).toMatchObject({ dispatchableSubIssues: stopped.slice(0, 2) })
  const startsItself = grouped.worker?.map((card) => 'hasHiddenEpic' in card)
  expect(startsItself).toEqual([false, true])
})

it('keeps the cards that have not changed', () => {
  const group = createCardGrouping()
  const board = { items: [createBoardItem(1), createBoardItem(2, 'In Progress')], tabs: [worker('Ada', '2')] }
  const before = group(sources(board)).grouped
  expect(group(sources({ ...board, tabs: [...board.tabs] })).grouped).toBe(before)

  const after = group(sources({ ...board, tabs: [worker('Ada', '2', { lastStatusUpdate: 'Testing' })] })).grouped
  expect(after.worker).toBe(before.worker)
  expect(after.in_progress?.[0]).toMatchObject({ kind: 'combined', agent: { lastStatusUpdate: 'Testing' } })
})
