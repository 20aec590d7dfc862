import { expect, it } from 'vitest'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { createProject } from '../../../../test/builders/project'
import { registerDrafts } from './drafts'

it('deletes drafts when they are sent, and with their tab or project', async () => {
  const { id: project, connection, createTab, calls } = await createProject()
  const { endpoint, windowManager, command } = createTestShell()
  registerDrafts(endpoint, connection)
  const window = windowManager.open(`/repository/${project}`)
  const write = (id: string, change: object) => command(window, 'drafts.store', id, change)
  const keys = () => connection.queryAll("SELECT key FROM app_state WHERE key LIKE 'draft-%'").map(({ key }) => key)

  const { id: tab } = await createTab('Chat', 'admin')
  const attachments = [{ type: 'pasted_text', text: 'log', preview: 'log' }]
  write(tab, { text: 'Hello', attachments })
  write(`former-${tab}`, { text: 'Do not' })
  write(project, { text: 'A basket', attachments })
  write(project, { attachments: [] })
  const ofTab = [`draft-attachments:${tab}`, `draft-text:${tab}`, `draft-text:former-${tab}`]
  expect(keys().sort()).toEqual([...ofTab, `draft-text:${project}`].sort())

  await calls.deleteTab({ repositoryWindowId: project, tabId: tab })
  write(tab, { text: 'Too late' })
  expect(keys()).toEqual([`draft-text:${project}`])
  await calls.deleteRepository({ id: project })
  expect(keys()).toEqual([])
})
