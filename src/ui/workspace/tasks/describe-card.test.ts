// @vitest-environment happy-dom
import type { BoardItem } from '@shared/issues'
import type { AgentTab } from '@ui/project/agent-tab'
import type { BoardCard } from '@ui/project/board/board-card'
import type { QueueGroup } from '@ui/project/board/queue-groups'
import { describe, expect, it, vi } from 'vitest'
import { createAgentTab, createBoardItem } from '../../../../test/builders/board'
import { describeCard, describeDoneItem } from './describe-card'
import { decideDrop } from './drag/decide-drop'
import type { Tasks } from './tasks-context'

const groups: QueueGroup[] = [
  { key: 'worker', displayName: 'To Do', color: '#969696', statusNames: ['To Do', 'Backlog'] },
  { key: 'in_progress', displayName: 'Work in Progress', color: '#3d7bf8', statusNames: ['In Progress'] },
  { key: 'human-review', displayName: 'Ready for Review', color: '#22c55e', statusNames: ['In Review'] },
]
const issue = (fields: Partial<BoardItem> = {}) => createBoardItem(7, 'To Do', { title: 'Fix it', ...fields })
const agent = (fields: Partial<AgentTab> = {}) => createAgentTab('ada', 'worker', fields)

function tasks(provider: 'local' | 'github'): Tasks {
  return {
    trackerParams: { provider, label: 'ivra' },
    queueGroups: groups,
    statusColors: new Map([
      ['To Do', '#969696'],
      ['Backlog', '#cccccc'],
      ['In Review', '#22c55e'],
    ]),
    actionableStatuses: new Map([
      ['To Do', { role: 'worker', label: 'Start' }],
      ['In Progress', { role: 'worker', label: 'Restart' }],
      ['In Review', { role: 'human-review', label: 'Review', action: 'human-review' }],
    ]),
    onSelectIssue: vi.fn(),
    ...everything,
  }
}
const everything = {
  onTabClick: vi.fn(),
  onOpenIssueInTracker: vi.fn(),
  onDispatchIssue: vi.fn(),
  onUnqueueIssue: vi.fn(),
  onLaunchHumanReview: vi.fn(),
  onResetOrphan: vi.fn(),
  onStopSession: vi.fn(),
  onCloseAdminTab: vi.fn(),
}

describe('what a card offers', () => {
  const todo: BoardCard = { kind: 'issue', item: issue() }
  const queued: BoardCard = { kind: 'issue', item: issue({ labels: ['ivra'] }), dispatchQueued: true }
  const orphan: BoardCard = { kind: 'issue', item: issue({ status: 'In Progress' }) }
  const toReview: BoardCard = { kind: 'issue', item: issue({ status: 'In Review' }) }
  const working: BoardCard = { kind: 'combined', item: issue(), agent: agent({ session: { sdk: true } }) }
  const starting: BoardCard = { kind: 'combined', item: issue(), agent: agent(), inflight: true, isStarting: true }
  const stalled: BoardCard = { kind: 'combined', item: issue(), agent: agent() }
  const reviewing: BoardCard = { kind: 'combined', item: issue(), agent: agent({ role: 'admin', session: {} }) }

  it.each([
    ['an issue to do', todo, 'worker', ['Start'], 'onDispatchIssue', [7, 'Fix it', 'worker']],
    ['a queued issue', queued, 'in_progress', ['Remove from queue'], 'onUnqueueIssue', [7]],
    ['an issue that lost its agent', orphan, 'in_progress', ['Reset'], 'onResetOrphan', [orphan.item, 'in_progress']],
    ['an issue to review', toReview, 'human-review', ['Review'], 'onLaunchHumanReview', [7, 'Fix it']],
    ['a working agent', working, 'in_progress', ['Stop'], 'onStopSession', [working.agent]],
    ['an agent that is being started', starting, 'in_progress', ['Stop'], 'onStopSession', [starting.agent]],
    ['an agent without a session', stalled, 'in_progress', ['Reset'], 'onStopSession', [stalled.agent]],
    ['a review', reviewing, 'human-review', ['Close'], 'onCloseAdminTab', [reviewing.agent]],
  ] as const)('%s', (_, card, column, labels, handler, args) => {
    const { buttons } = describeCard(card, column, '', tasks('local'))
    expect(buttons.map(({ label }) => label)).toEqual(labels)
    buttons[0]?.run()
    expect(everything[handler]).toHaveBeenLastCalledWith(...args)
  })

  it('opens details, reviews or tabs', () => {
    const local = tasks('local')
    describeCard(todo, 'worker', '', local).open?.()
    expect(local.onSelectIssue).toHaveBeenLastCalledWith('7')
    describeCard(working, 'in_progress', '', local).open?.()
    expect(everything.onTabClick).toHaveBeenLastCalledWith(working.agent)
    describeCard({ kind: 'issue', item: issue({ number: 8 }) }, 'in_progress', '', local).open?.()
    expect(local.onSelectIssue).toHaveBeenLastCalledWith('8')
    expect(describeCard(todo, 'worker', '', tasks('github')).open).toBeUndefined()
  })
})

it('names the status only where the column does not', () => {
  const badge = (status: string) =>
    describeCard({ kind: 'issue', item: issue({ status }) }, 'worker', '', tasks('local')).badge?.text
  expect([badge('Backlog'), badge('In Review'), badge('Unknown')]).toEqual(['Backlog', undefined, 'Unknown'])
})

describe('dragging', () => {
  const dragOf = (provider: 'local' | 'github', labels: string[] = []) =>
    describeCard({ kind: 'issue', item: issue({ labels }) }, 'worker', '', tasks(provider))

  it('is for issues that can be started, and for the order of the local tracker', () => {
    expect(dragOf('local')).toMatchObject({ isSortable: true, isOrderedElsewhere: false })
    expect(dragOf('github')).toMatchObject({ isSortable: false, drag: { issueNumber: 7, role: 'worker' } })
    expect(dragOf('github', ['ivra'])).toMatchObject({ drag: undefined, isOrderedElsewhere: true })
    expect(describeDoneItem(issue({ issuetype: 'Epic' }), tasks('local')).drag).toBeUndefined()
  })

  const fromToDo = { groupKey: 'worker', issueNumber: 7, title: 'Fix it' } as const
  const fromDone = { groupKey: 'done', issueNumber: 8, title: 'Old' } as const
  it.each([
    [fromToDo, { column: 'in_progress' }, { kind: 'dispatch', role: 'worker' }],
    [{ ...fromToDo, title: '' }, { column: 'in_progress' }, undefined],
    [fromToDo, { column: 'done' }, { kind: 'move', to: 'done' }],
    [fromToDo, { column: 'worker', placeOf: 3 }, { kind: 'reorder', placeOf: 3 }],
    [fromToDo, { column: 'worker', placeOf: 7 }, undefined],
    [fromToDo, { column: 'worker' }, undefined],
    [fromDone, { column: 'worker', placeOf: 3 }, { kind: 'move', to: 'worker' }],
    [fromDone, { column: 'in_progress' }, undefined],
    [fromDone, { column: 'done' }, undefined],
  ] as const)('%o on %o does %o', (dragged, target, drop) => {
    expect(decideDrop(dragged, target)).toEqual(drop)
  })
})
