import type { DatabaseConnection } from '@main/core/database/connection'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { REVIEWER_ROLE_ID, WORKER_ROLE_ID } from '../records/tab-roles'
import { forwardWorkerTabToReviewer } from './hand-over'

const TABS = {
  worker: {
    ...{ repository_window_tab_role_id: WORKER_ROLE_ID, sort_order: 1, session_id: 's', dispatched_issue_number: '42' },
    ...{ worktree_path: '/tree', launch_params: '{"model":"m","commandPath":"commands/work.md"}' },
  },
  busy: { repository_window_tab_role_id: REVIEWER_ROLE_ID, sort_order: 0, session_id: '' },
  waiting: { repository_window_tab_role_id: REVIEWER_ROLE_ID, sort_order: 1, dispatched_issue_number: '7' },
  idle: { repository_window_tab_role_id: REVIEWER_ROLE_ID, sort_order: 2, worktree_path: '/idle' },
  spare: { repository_window_tab_role_id: REVIEWER_ROLE_ID, sort_order: 3, dispatched_issue_number: null },
}

async function openProject(): Promise<DatabaseConnection> {
  const connection = await openTestDatabase()
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('w', 'Project', '/project')")
  for (const [id, fields] of Object.entries(TABS)) {
    const row = { id, name: `The ${id} one`, repository_window_id: 'w', ...fields }
    const marks = Object.keys(row).fill('?')
    connection.run(`INSERT INTO repository_window_tab (${Object.keys(row)}) VALUES (${marks})`, ...Object.values(row))
  }
  connection.run("INSERT INTO repository_window_subtab (id, repository_window_tab_id, name) VALUES ('t', 'idle', 'T')")
  return connection
}

const readTabs = (connection: DatabaseConnection) =>
  connection.queryAll('SELECT * FROM repository_window_tab ORDER BY id')

it('puts a worker in the place of the first idle reviewer, with its session and worktree', async () => {
  const connection = await openProject()
  const before = readTabs(connection)
  expect(forwardWorkerTabToReviewer(connection, 'worker', 42, 'commands/review.md')).toEqual({
    pickedReviewerTabId: 'idle',
    pickedReviewerName: 'The idle one',
    pickedReviewerSortOrder: 2,
    pickedReviewerWorktreePath: '/idle',
    pickedReviewerSubtabIds: ['t'],
    capturedWorkerName: 'The worker one',
    capturedWorkerSortOrder: 1,
    capturedWorkerRoleId: WORKER_ROLE_ID,
    repositoryWindowId: 'w',
    repositoryDirectoryPath: '/project',
  })
  const changes = {
    name: 'The idle one',
    sort_order: 2,
    repository_window_tab_role_id: REVIEWER_ROLE_ID,
    launch_params: '{"model":"m","commandPath":"commands/review.md","run":{"id":"","state":"forwarded"}}',
  }
  expect(readTabs(connection)).toEqual(
    before.filter(({ id }) => id !== 'idle').map((tab) => (tab.id === 'worker' ? { ...tab, ...changes } : tab)),
  )
})

it.each([
  { tab: 'gone', issue: 42, spoil: '', message: 'calling tab not found' },
  { tab: 'worker', issue: 4, spoil: '', message: 'calling tab dispatch mismatch' },
  {
    tab: 'worker',
    issue: 42,
    spoil: "UPDATE repository_window_tab SET session_id = 's'",
    message: 'no idle reviewer available',
  },
  {
    tab: 'worker',
    issue: 42,
    spoil: "CREATE TRIGGER full BEFORE UPDATE ON repository_window_tab BEGIN SELECT raise(ABORT, 'disk full'); END",
    message: 'forward transaction failed: disk full',
  },
])('changes nothing when it fails with "$message"', async ({ tab, issue, spoil, message }) => {
  const connection = await openProject()
  connection.exec(spoil)
  const before = readTabs(connection)
  expect(() => forwardWorkerTabToReviewer(connection, tab, issue, 'x')).toThrow(
    expect.objectContaining({ name: 'ForwardWorkerTabError', message }),
  )
  expect(readTabs(connection)).toEqual(before)
})
