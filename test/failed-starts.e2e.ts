import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { say, startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { installClaudeCode, startProgram } from './builders/program'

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

it('says why an agent that another one has asked for could not start, and starts it at "Retry"', async () => {
  const model = await startModelServer(({ prompt }) => say(`Heard: ${prompt}`))
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, model.url)
  const page = await (await startProgram(place)).window('/repository/shop')
  const call = await place.connectAgent('shop')
  rmSync(join(place.home, 'bin', 'claude'))
  const launch = { command: 'run_config', initial_message: 'Run the tests', tab_name: 'Tests', focus: true }
  await expect(call('launch_command', launch)).rejects.toThrow('Claude Code was not found')

  const chat = page.getByTestId('chat-messages')
  await chat.getByText('Claude Code was not found').waitFor()
  await page.getByTestId(/^tab-/).filter({ hasText: 'Tests' }).and(page.locator('[data-awaiting-user]')).waitFor()
  await installClaudeCode(place, model.url)
  await page.getByRole('button', { name: 'Retry' }).click()
  await chat.getByText('Heard: Run the tests').waitFor()
}, 100_000)
