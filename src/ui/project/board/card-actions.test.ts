import { expect, it } from 'vitest'
import { createAgentTab, createBoardItem } from '../../../../test/builders/board'
import type { BoardCard } from './board-card'
import {
  type CardActionContext,
  filterInProgressByDispatchLabel,
  getCardActions,
  queueStatusLabel,
} from './card-actions'
import { QUEUE_ACTIONS } from './status-actions'

const session = { sdk: true }
const labelled = createBoardItem(1, 'To Do', { labels: ['ivra'] })
const subIssues = (count: number) => Array.from({ length: count }, (_, index) => createBoardItem(index + 2))
const ada = createAgentTab('Ada', 'worker')
const review = createAgentTab('Review', 'admin', { session })

it.each<[string, BoardCard, Partial<CardActionContext> & Pick<CardActionContext, 'groupKey'>, string[]]>([
  ['an issue to do', { kind: 'issue', item: createBoardItem(1) }, { groupKey: 'worker' }, ['start: Start']],
  ['a sub-issue', { kind: 'issue', item: createBoardItem(1), parent_number: 9 }, { groupKey: 'worker' }, []],
  [
    'a sub-issue whose epic is not on the board',
    { kind: 'issue', item: createBoardItem(1), parent_number: 9, hasHiddenEpic: true },
    { groupKey: 'worker' },
    ['start: Start'],
  ],
  [
    'a sub-issue that agents have given up',
    { kind: 'issue', item: createBoardItem(1), parent_number: 9, givenUpBecause: 'Sent back' },
    { groupKey: 'worker' },
    ['start: Start'],
  ],
  [
    'a labelled issue whose status no column has',
    { kind: 'issue', item: labelled, parent_number: 9, isOffBoard: true },
    { groupKey: 'worker' },
    ['start: Start'],
  ],
  [
    'a sub-issue that waits for a reviewer',
    { kind: 'issue', item: labelled, parent_number: 9 },
    { groupKey: 'reviewer' },
    ['unqueue: Remove from queue'],
  ],
  [
    'a queued issue',
    { kind: 'issue', item: labelled, dispatchQueued: true },
    { groupKey: 'in_progress' },
    ['unqueue: Remove from queue'],
  ],
  [
    'an issue in progress without an agent',
    { kind: 'issue', item: createBoardItem(1) },
    { groupKey: 'in_progress' },
    ['reset-orphan: Reset agent'],
  ],
  [
    'an issue in progress whose pull request a pairing session has',
    { kind: 'issue', item: createBoardItem(1), isPaired: true },
    { groupKey: 'in_progress' },
    [],
  ],
  [
    'a sub-issue to review',
    { kind: 'issue', item: labelled, parent_number: 9 },
    { groupKey: 'human-review' },
    ['launch-review: Review'],
  ],
  [
    'a working agent',
    { kind: 'combined', item: labelled, agent: { ...ada, session } },
    { groupKey: 'in_progress' },
    ['stop-session: Stop Ada'],
  ],
  [
    'an agent that lost its session',
    { kind: 'combined', item: labelled, agent: ada },
    { groupKey: 'in_progress' },
    ['reset-agent: Reset agent'],
  ],
  [
    'a running review',
    { kind: 'combined', item: labelled, agent: review },
    { groupKey: 'human-review' },
    ['close-admin: Close Review', 'dismiss-tab: Close Review'],
  ],
  [
    'a running review whose issue is in progress',
    { kind: 'combined', item: labelled, agent: review },
    { groupKey: 'in_progress' },
    ['close-admin: Close Review', 'dismiss-tab: Close Review'],
  ],
  ['an idle worker', { kind: 'agent-idle', agent: ada }, { groupKey: 'in_progress' }, ['dismiss-tab: Remove Ada']],
  [
    'an agent whose issue a colleague has closed',
    { kind: 'agent-idle', agent: { ...ada, session, dispatchedIssueNumber: '7' } },
    { groupKey: 'in_progress' },
    ['stop-session: Stop Ada'],
  ],
  ['the only worker', { kind: 'agent-idle', agent: ada }, { groupKey: 'in_progress', isAtMinimum: true }, []],
  ['a new epic', { kind: 'epic', item: createBoardItem(1) }, { groupKey: 'worker' }, ['start: Start']],
  [
    'an epic with three sub-issues left',
    { kind: 'epic', item: labelled, dispatchableSubIssues: subIssues(3) },
    { groupKey: 'in_progress' },
    ['start: Start #2, #3, #4'],
  ],
  [
    'an epic with four sub-issues left',
    { kind: 'epic', item: labelled, dispatchableSubIssues: subIssues(4) },
    { groupKey: 'in_progress' },
    ['start: Start 4 sub-issues'],
  ],
  [
    'an epic with one sub-issue left and others in the queue',
    { kind: 'epic', item: labelled, dispatchableSubIssues: subIssues(1), hasQueuedSubIssues: true },
    { groupKey: 'in_progress' },
    ['start: Start #2', 'unqueue: Remove from queue'],
  ],
  ['an epic that runs', { kind: 'epic', item: labelled }, { groupKey: 'in_progress' }, []],
])('offers for %s', (_, card, context, actions) => {
  const actionInfo = QUEUE_ACTIONS.get(context.groupKey)
  const offered = getCardActions(card, { actionInfo, dispatchLabel: 'ivra', ...context })
  expect(offered.map(({ kind, label }) => `${kind}: ${label}`)).toEqual(actions)
})

it.each([
  { queueing: [], unqueueing: [], text: 'Queued' },
  { queueing: ['1'], unqueueing: [], text: 'Queueing…' },
  { queueing: ['1'], unqueueing: ['1'], text: 'Removing from queue…' },
])('says "$text" of an issue that waits for an agent', ({ queueing, unqueueing, text }) => {
  const label = (card: BoardCard) =>
    queueStatusLabel(card, 'in_progress', 'ivra', new Set(queueing), new Set(unqueueing))
  expect(label({ kind: 'issue', item: labelled, dispatchQueued: true })).toBe(text)
})

it.each([
  { provider: 'github', shown: [1, 3] },
  { provider: 'local', shown: [1, 2, 3, 4] },
] as const)('shows $shown of the issues in progress with the tracker $provider', ({ provider, shown }) => {
  const item = (number: number, labels: string[] = []) => createBoardItem(number, 'In Progress', { labels })
  const cards: BoardCard[] = [
    { kind: 'issue', item: item(1, ['ivra']) },
    { kind: 'issue', item: item(2) },
    { kind: 'epic', item: item(3), dispatchableSubIssues: subIssues(1) },
    { kind: 'epic', item: item(4) },
  ]
  const tracker = { provider, project_owner: '', project_identifier: '', repo: '', label: 'ivra', board_statuses: [] }
  const { in_progress = [] } = filterInProgressByDispatchLabel({ in_progress: cards }, tracker)
  expect(in_progress.map((card) => 'item' in card && card.item.number)).toEqual(shown)
})
