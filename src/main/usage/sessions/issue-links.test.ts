import { buildIvraUri } from '@main/integrations'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { upsertIvraIssueAndLinkSession } from './issue-links'

it.each([
  { session: null, runtime: null, table: 'claude', links: [] },
  { session: '', runtime: 'claude', table: 'claude', links: [] },
  { session: 's1', runtime: null, table: 'claude', links: ['created'] },
  { session: 's1', runtime: 'codex', table: 'codex', links: ['created'] },
  { session: 's1', runtime: 'opencode', table: 'opencode', links: ['created'] },
])('links session "$session" of $runtime to the issue it created', async ({ session, runtime, table, links }) => {
  const connection = await openTestDatabase()
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('p1', 'Project', '/project')")
  connection.run(
    `INSERT INTO repository_window_tab (id, repository_window_id, name, session_id, runtime) VALUES ('t', 'p1', 'Tab', ?, ?)`,
    ...[session, runtime],
  )
  const issue = { issueKey: '#1', title: 'New', uri: buildIvraUri('p1', 'local', '#1') }
  for (const _ of [1, 2]) upsertIvraIssueAndLinkSession(connection, { tabId: 't', ...issue })

  expect(connection.queryAll('SELECT issue_key FROM ivra_issue')).toEqual([{ issue_key: '#1' }])
  const stored = connection.queryAll<{ link_type: string }>(`SELECT link_type FROM ivra_issue_${table}_session`)
  expect(stored.map(({ link_type }) => link_type)).toEqual(links)
})
