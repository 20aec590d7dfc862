import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

it('sets up a project without configuration, then manages agents and issues in the sidebar by keyboard', async () => {
  const place = await createPlaceWithProjects(['shop'])
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  const directory = database.prepare('SELECT directory_path FROM repositories').pluck().get() as string
  const configuration = join(directory, '.ivra')
  database.close()
  rmSync(configuration, { recursive: true })
  rmSync(join(directory, '.git/ivra-workflow.json')) // The copy of the last valid workflow.

  const page = await (await startProgram(place)).window('/repository/shop')
  const sidebar = page.getByRole('navigation')
  const row = (name: string) => sidebar.getByRole('button', { name, exact: true })
  await page.getByRole('button', { name: 'Set up', exact: true }).click()
  await page.getByRole('button', { name: 'Do it for me' }).click()
  await page.getByRole('region', { name: 'To Do' }).waitFor()
  expect(existsSync(join(configuration, 'workflows.json'))).toBe(true)

  await page.getByRole('button', { name: 'Settings' }).click()
  await expect.poll(() => page.getByRole('menuitem', { name: 'Change Guardrails' }).isEnabled()).toBe(true)
  await page.keyboard.press('Escape')

  await row('Agent').press('F2')
  await page.getByRole('dialog').getByRole('textbox').fill('Grace')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await row('Grace').waitFor()

  // Without an issue there is no feed to show.
  const feed = page.getByRole('button', { name: 'Toggle activity feed' })
  expect(await feed.isDisabled()).toBe(true)
  const callTool = await place.connectAgent('shop')
  await callTool('create_issue', { title: 'Basket', body: '' })
  await row('Basket').focus()
  expect(await feed.isEnabled()).toBe(true)
  for (const key of ['Space', 'ArrowDown', 'Space']) await page.keyboard.press(key)
  await sidebar.getByRole('group', { name: 'Work in Progress' }).getByText('Basket').waitFor()

  await page.keyboard.press('Control+n')
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Task')
})
