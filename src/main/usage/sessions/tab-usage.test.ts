import { findTab } from '@main/projects'
import { expect, it, vi } from 'vitest'
import { createUsageDatabase } from '../../../../test/builders/usage'
import { createTabUsage } from './tab-usage'

it.each(['claude', 'opencode', 'codex'])(
  'names a session of %s after its tab, also when the tab is renamed',
  async (runtime) => {
    const { connection, add } = await createUsageDatabase()
    add('repository_window_tab', { id: 't', repository_window_id: 'p1', name: 'Ada', session_id: 's1', runtime })
    const tab = findTab(connection, 't')
    const usage = createTabUsage(connection, {})
    const title = () => connection.queryOne(`SELECT tab_title FROM ${runtime}_session`)

    if (tab) usage.startRecording(tab)
    expect(title()).toEqual({ tab_title: 'Ada' })
    if (tab) usage.renameSession(tab, 'Grace')
    expect(title()).toEqual({ tab_title: 'Grace' })
  },
)

it.each([
  { place: 'its worktree', worktree_path: '/worktrees/ada', directory: '/worktrees/ada' },
  { place: 'the project without one', worktree_path: null, directory: '/shop' },
])("looks for a tab's transcript in $place first", async ({ worktree_path, directory }) => {
  const { connection, add } = await createUsageDatabase()
  add('repository_window_tab', { id: 't', repository_window_id: 'p1', name: 'Ada', session_id: 's1', worktree_path })
  const claude = { register: vi.fn(), unregister: vi.fn(), reingest: vi.fn() }
  const tab = findTab(connection, 't')
  if (tab) createTabUsage(connection, { claude }).startRecording(tab)
  expect(claude.register).toHaveBeenCalledWith('s1', directory, undefined)
})
