import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { installClaudeCode, startProgram } from './builders/program'

/** Whether the project's records hold this text: those of its tabs, or the note of a tab that is being made. */
function isStored(dataDir: string, text: string): boolean {
  const database = new Database(join(dataDir, 'havrindel.db'), { readonly: true })
  const sql = `SELECT value FROM app_state WHERE value LIKE $text
               UNION ALL SELECT launch_params FROM repository_window_tab WHERE launch_params LIKE $text`
  const found = database.prepare(sql).all({ text: `%${text}%` })
  database.close()
  return found.length > 0
}

it.each([
  { way: 'a reload of the page', stage: 'its tab is being made' },
  { way: 'a kill', stage: 'its tab is being made' },
  { way: 'a quit', stage: 'its tab is being made' },
  { way: 'a kill', stage: 'its agent has not answered yet' },
])(
  'starts a new task once after $way while $stage',
  async ({ way, stage }) => {
    let markAsked = () => {}
    const isAsked = new Promise<void>((resolve) => (markAsked = resolve))
    let isCutOff = false
    const model = await startModelServer(async function* ({ prompt }) {
      if (!prompt.includes('Add a checkout')) return 'Nothing'
      markAsked()
      if (!isCutOff) await new Promise(() => {})
      return 'The checkout is planned.'
    })
    const place = await createPlaceWithProjects(['shop'])
    await installClaudeCode(place, model.url)
    const first = await startProgram(place)
    let page = await first.window('/repository/shop')
    await page.getByRole('button', { name: 'New Task' }).click()
    await page.getByRole('textbox', { name: 'Task' }).fill('Add a checkout')
    await page.keyboard.press('Enter')
    await expect.poll(() => isStored(place.dataDir, 'Add a checkout'), { interval: 5 }).toBe(true)
    if (stage.startsWith('its agent')) await isAsked

    isCutOff = true
    if (way.startsWith('a reload')) await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])
    else {
      first.program.kill(way === 'a kill' ? 'SIGKILL' : 'SIGINT')
      await first.exited
      page = await (await startProgram(place)).window('/repository/shop')
    }

    const tab = page.getByTestId(/^tab-/).filter({ hasText: 'Add a checkout' })
    const chat = page.getByTestId('chat-messages')
    const answer = chat.getByText('The checkout is planned.')
    // A click while the window is still opening may be overtaken by the view that it restores.
    const open = async () => {
      await tab.click({ timeout: 1000 }).catch(() => {})
      return answer.isVisible()
    }
    await expect.poll(open, { timeout: 50_000, interval: 500 }).toBe(true)
    expect(await chat.getByText('Add a checkout', { exact: true }).count()).toBe(1)
    expect(await tab.count()).toBe(1)
  },
  100_000,
)

it.each([
  { missing: 'Docker sandbox', reason: /Sandbox mode is configured but/ },
  { missing: 'agent program', reason: /Claude Code was not found/ },
])(
  'keeps a task without $missing through a reload and a restart, and starts it at "Retry"',
  async ({ missing, reason }) => {
    const model = await startModelServer(function* () {
      yield { tool: 'Glob', input: { pattern: '*' } }
      return 'The checkout is planned.'
    })
    const place = await createPlaceWithProjects(['shop'])
    await installClaudeCode(place, model.url)
    const chooseTarget = (target: RuntimeTarget) => {
      const database = new Database(join(place.dataDir, 'havrindel.db'))
      database.prepare('UPDATE repositories SET runtime_target = ?').run(target)
      database.close()
    }
    if (missing === 'Docker sandbox') chooseTarget(RuntimeTarget.DOCKER_SANDBOX)
    const first = await startProgram(place)
    let page = await first.window('/repository/shop')
    if (missing === 'agent program') rmSync(join(place.home, 'bin', 'claude'))
    await page.getByRole('button', { name: 'New Task' }).click()
    await page.getByRole('textbox', { name: 'Task' }).fill('Add a checkout')
    await page.keyboard.press('Enter')

    const openFailedTask = async () => {
      const tab = page.getByTestId(/^tab-/).filter({ hasText: 'Add a checkout' })
      await tab.click({ timeout: 1000 }).catch(() => {})
      const chat = page.getByTestId('chat-messages')
      const isShown = await Promise.all([
        page.getByRole('button', { name: 'Retry' }).isVisible(),
        chat.getByText('Add a checkout', { exact: true }).isVisible(),
        chat.getByText(reason).isVisible(),
      ])
      return isShown.every(Boolean)
    }
    await expect.poll(openFailedTask, { timeout: 30_000, interval: 500 }).toBe(true)
    await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])
    await expect.poll(openFailedTask, { timeout: 30_000, interval: 500 }).toBe(true)

    first.program.kill('SIGINT')
    await first.exited
    chooseTarget(RuntimeTarget.LOCAL)
    await installClaudeCode(place, model.url)
    page = await (await startProgram(place)).window('/repository/shop')
    await expect.poll(openFailedTask, { timeout: 30_000, interval: 500 }).toBe(true)
    await page.getByRole('button', { name: 'Retry' }).click()
    await page.getByTestId('chat-messages').getByText('The checkout is planned.').waitFor()
  },
  100_000,
)
