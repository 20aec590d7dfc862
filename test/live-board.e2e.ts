import { join } from 'node:path'
import { syncIvraDirectory } from '@main/projects/workflow'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { buildMcpServer, connectToMcpServer } from './builders/agents'
import { createPlace, installAgentAndIdentity, startProgram } from './builders/program'
import { createRepository } from './builders/repository'

it('shows at once what agents do to issues, and only in the windows of their project', async () => {
  const place = createPlace()
  installAgentAndIdentity(place)
  const first = await startProgram(place)
  const start = await first.window('/startup')
  await start.getByText("I've read and agree to the").click()
  await start.getByRole('button', { name: 'Accept & Continue' }).click()
  await start.getByRole('button', { name: 'New project' }).waitFor()
  first.program.kill('SIGINT')
  await first.exited
  await addOpenProjects(join(place.dataDir, 'havrindel.db'), ['shop', 'blog'])

  const { window } = await startProgram(place)
  const mcpServer = await buildMcpServer()
  const open = async (project: string) => {
    const page = await window(`/repository/${project}`)
    const toReview = page.getByTestId('dashboard-role-group-human-review')
    await toReview.waitFor()
    const env = { HAVRINDEL_SOCKET: join(place.dataDir, 'mcp-bridge.sock'), TAB_ID: `${project}-agent` }
    const agent = await connectToMcpServer(mcpServer, env)
    const call = (name: string, args: Record<string, unknown>) => agent.callTool({ name, arguments: args })
    return { page, toReview, inProgress: page.getByTestId('dashboard-cards-worker'), call }
  }
  const shop = await open('shop')
  const blog = await open('blog')
  await blog.call('create_issue', { title: 'Write a post', body: '' })
  await blog.page.getByText('Write a post').waitFor()

  const delays: number[] = []
  const expectSoon = async (shown: { waitFor(): Promise<void> }) => {
    const answered = performance.now()
    await shown.waitFor()
    delays.push(performance.now() - answered)
  }
  const title = 'Add a basket'
  await shop.call('create_issue', { title, body: '' })
  await expectSoon(shop.page.getByText(title))
  await shop.call('add_label', { issue_number: 1, dispatch: true })
  await expectSoon(shop.inProgress.getByText(title))
  const items = [{ issue_number: 1, status: 'In Review' }]
  await shop.call('set_issue_status', { status_field_id: '', status_options: {}, items })
  await expectSoon(shop.toReview.getByText(title))
  expect(Math.max(...delays)).toBeLessThan(300)

  expect(await blog.page.getByText(title).count()).toBe(0)
  expect(await blog.toReview.getByText('Write a post').count()).toBe(0)
})

/** Projects that are set up and have one agent each; their windows open with the next start. */
async function addOpenProjects(databasePath: string, ids: string[]): Promise<void> {
  const database = new Database(databasePath)
  for (const id of ids) {
    const { path } = await createRepository()
    await syncIvraDirectory({ directoryPath: path, resourcesPath: join(import.meta.dirname, '../resources') })
    database
      .prepare("INSERT INTO repositories (id, name, directory_path, is_open, vcs_username) VALUES (?, ?, ?, 1, 'ada')")
      .run(id, id, path)
    database
      .prepare(
        `INSERT INTO repository_window_tab (id, repository_window_id, name, repository_window_tab_role_id)
         SELECT ?, ?, 'Agent', id FROM repository_window_tab_role WHERE name = 'worker'`,
      )
      .run(`${id}-agent`, id)
  }
  database.close()
}
