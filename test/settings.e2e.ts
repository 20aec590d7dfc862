import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { say, startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { installClaudeCode, startProgram } from './builders/program'

const openTab = (page: Page, name: string) => page.getByRole('tab', { name }).click()
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const schemeOf = (page: Page) => page.locator('html').getAttribute('data-mantine-color-scheme')

async function choose(page: Page, select: string, option: string) {
  await page.getByRole('combobox', { name: select }).click()
  await page.getByRole('option', { name: option, exact: true }).first().click()
}

/** The accessibility tree of a settings tab, with the values of its controls. */
async function readTab(page: Page, name: string) {
  await openTab(page, name)
  await page.getByRole('heading', { level: 1, name }).waitFor()
  await page.getByText('Loading providers…').waitFor({ state: 'hidden' })
  // The log path is no setting, and arrives later.
  return (await page.getByRole('tabpanel').ariaSnapshot()).replace(/.*log (path|file location).*/gi, '')
}

it('applies settings to open windows and new sessions, and keeps them after a restart', async () => {
  const models = new Set<string>()
  const model = await startModelServer(function* ({ request }) {
    models.add(request.model)
    return yield* say('Done.')
  })
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, model.url)
  const opened = join(place.home, 'opened')
  const program = (name: string, text: string) =>
    writeFileSync(join(place.home, 'bin', name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  program('own-editor', `printf %s "$1" > "${opened}"`)
  // Unlike a real login shell, it keeps the test's PATH.
  program('shell', 'exec /bin/sh -c "$2"')
  Object.assign(place.env ?? {}, { SHELL: join(place.home, 'bin', 'shell') })

  const first = await startProgram(place)
  const project = await first.window('/repository/shop')
  await project.getByRole('menuitem', { name: 'File' }).click()
  await project.getByRole('menuitem', { name: 'Settings' }).click()
  const page = await first.window('/settings')

  await page.getByText('Dark', { exact: true }).click()
  await expect.poll(() => schemeOf(project)).toBe('dark')
  await page.getByText('Desktop notifications').click()
  // A second settings window follows the first, which also shows when a delayed save has arrived.
  await project.evaluate(() => WindowBridge.openSettings('providers'))
  const other = await first.window('/settings?tab=providers')
  await page.getByRole('slider').press('End')
  await other.getByRole('slider').and(other.locator('[aria-valuenow="50"]')).waitFor()

  await openTab(page, 'Models')
  await page.getByRole('group', { name: 'Claude Haiku 4.5' }).getByRole('button').click()
  await openTab(page, 'Agents')
  await choose(page, 'Pair', 'Claude Haiku 4.5')
  await page.getByText('Agent attribution').click()

  await openTab(page, 'IDEs / Editors')
  await button(page, 'Add IDE').click()
  await page.keyboard.type('Own')
  await page.keyboard.press('Tab')
  await page.keyboard.type('own-editor {path}\n')
  await page.getByRole('group', { name: 'Own', exact: true }).waitFor()
  const iconWidths = () =>
    page.locator('img').evaluateAll((icons: HTMLImageElement[]) => icons.map((icon) => icon.naturalWidth > 0))
  await expect.poll(iconWidths).toEqual(Array(15).fill(true))

  await openTab(page, 'Terminal')
  await page.getByRole('slider').press('End')
  await choose(page, 'Font Family', 'Hack')
  await page.getByLabel('Foreground Color (Dark)').fill('#51cf66')

  await openTab(page, 'Advanced')
  const token = page.getByLabel('Token', { exact: true })
  const oldToken = await token.inputValue()
  await button(page, 'Regenerate token').click()
  await expect.poll(() => token.inputValue()).not.toBe(oldToken)
  await page.getByLabel('Port', { exact: true }).clear()
  await page.keyboard.type('8080')
  await page.getByLabel('Max Log Files').press('ArrowUp')
  // The marks of invisible characters in code share an attribute with the arrows of number fields.
  const arrow = page.locator('button[data-direction=up]').first()
  expect(await arrow.evaluate((button) => getComputedStyle(button, '::before').content)).toBe('none')
  await page.getByLabel('Max Log File Size').clear()
  await page.keyboard.type('500')
  await page.getByLabel('Worktree Directory').fill('~/trees')
  await page.getByText('Enter a number from 1 to 100').waitFor()
  await page.getByLabel('User Overrides').fill('[{"id":"own-model"}]')
  await page.keyboard.press('Tab')
  await openTab(other, 'Advanced')
  await expect.poll(() => other.getByLabel('User Overrides').inputValue()).toBe('[{"id":"own-model"}]')
  const fields = ['Port', 'Max Log Files', 'Max Log File Size']
  const numbers = await Promise.all(fields.map((label) => other.getByLabel(label, { exact: true }).inputValue()))
  expect(numbers).toEqual(['8080', '6', '10 MB'])

  await project.getByRole('textbox', { name: 'Task' }).fill('Add a checkout')
  await project.keyboard.press('Enter')
  await expect.poll(() => [...models], { timeout: 30_000 }).toContainEqual(expect.stringMatching(/^claude-haiku-4-5/))
  // Without attribution, Claude Code's own instruction to sign pull requests is gone too.
  expect(JSON.stringify(model.requests)).not.toContain('Generated with')
  await button(project, 'Open in VS Code').waitFor()
  await project.keyboard.press('Control+o')
  await project.getByRole('menuitem', { name: 'VS Code' }).and(project.locator(':focus')).waitFor()
  await project.keyboard.press('ArrowUp')
  await project.keyboard.press('Enter')
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toContain(join(place.home, 'trees'))
  await button(project, 'Open in Own').waitFor()

  const tabs = ['General', 'Agents', 'Models', 'IDEs / Editors', 'Terminal', 'Advanced']
  const before = new Map<string, string>()
  for (const tab of tabs) before.set(tab, await readTab(other, tab))
  expect(before.get('Terminal')).toMatch(/Hack.*24px.*#51cf66/s)
  expect(`${before.get('General')}${before.get('Agents')}`).not.toMatch(/switch .*\[checked]/)

  first.program.kill('SIGINT')
  await first.exited
  const second = await startProgram(place)
  await (await second.window('/repository/shop')).evaluate(() => WindowBridge.openSettings())
  const reopened = await second.window('/settings')
  await reopened.getByRole('tablist').waitFor()
  expect(await schemeOf(reopened)).toBe('dark')
  for (const [tab, shown] of before) await expect.poll(() => readTab(reopened, tab)).toBe(shown)
}, 120_000)
