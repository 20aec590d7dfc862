import { findTab } from '@main/projects'
import { expect, it } from 'vitest'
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
