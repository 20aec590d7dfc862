import { initLogger } from '@main/core/logging/logger'
import { ShellType, SubtabType, TabType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it, onTestFinished } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import {
  findTab,
  resolveTabCwd,
  type SubtabRow,
  storeLaunchParams,
  subtabRowToMessage,
  tabRowToMessage,
} from './tab-record'
import { ADMIN_ROLE_ID, REVIEWER_ROLE_ID, WORKER_ROLE_ID } from './tab-roles'

it('turns the rows of tabs and their terminals into records', async () => {
  const connection = await openTestDatabase()
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('w', 'Project', '/project')")
  const add = (id: string, fields: Record<string, string | number>) => {
    const values = { id, repository_window_id: 'w', name: id, type: 'WORKTREE', ...fields }
    const marks = Object.keys(values).fill('?')
    const sql = `INSERT INTO repository_window_tab (${Object.keys(values)}) VALUES (${marks})`
    connection.run(sql, ...Object.values(values))
    const row = findTab(connection, id)
    return row && tabRowToMessage(row)
  }

  const worker = { repository_window_tab_role_id: WORKER_ROLE_ID, shell_type: 'CLAUDE_SDK', worktree_path: '/tree' }
  expect(add('worker', { ...worker, session_id: '', pr_number: 7, is_completed: 1 })).toMatchObject({
    role: 'worker',
    type: TabType.WORKTREE,
    shellType: ShellType.CLAUDE_SDK,
    worktreePath: '/tree',
    sessionId: '',
    prNumber: 7,
    isCompleted: true,
    subtabs: [],
  })
  expect(add('reviewer', { repository_window_tab_role_id: REVIEWER_ROLE_ID })?.role).toBe('reviewer')
  expect(add('admin', { repository_window_tab_role_id: ADMIN_ROLE_ID })?.role).toBe('admin')
  const odd = add('odd', { type: 'TERMINAL', shell_type: '3' })
  expect(odd).toMatchObject({ role: '', type: TabType.UNSPECIFIED, shellType: ShellType.UNSPECIFIED })
  expect(odd?.sessionId).toBeUndefined()

  expect(['worker', 'odd', 'gone'].map((id) => resolveTabCwd(connection, id))).toEqual(['/tree', '/project', ''])

  connection.run(
    "INSERT INTO repository_window_subtab (id, repository_window_tab_id, name) VALUES ('s', 'odd', 'Shell')",
  )
  const [subtab] = connection.queryAll<SubtabRow>('SELECT * FROM repository_window_subtab')
  expect(subtab && subtabRowToMessage(subtab, '/project')).toMatchObject({
    repositoryWindowTabId: 'odd',
    type: SubtabType.TERMINAL,
    resolvedCwd: '/project',
    isRunConfig: false,
  })
})

it('logs that launch parameters could not be stored, and does not fail', async () => {
  const messages: string[] = []
  initLogger({ append: ({ message }) => void messages.push(message) })
  onTestFinished(() => initLogger(undefined))
  const connection = await openTestDatabase()
  connection.exec('PRAGMA query_only = ON')
  storeLaunchParams(connection, 't', { isPlanMode: true })
  expect(messages).toEqual(['The launch parameters of tab t were not stored'])
})
