import { join } from 'node:path'
import { beforeAll, expect, it } from 'vitest'
import { findClaudeCode } from './builders/claude-code'
import { stallAfter, startModelServer } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { pastePicture } from './builders/paste-picture'
import { processesWith } from './builders/processes'
import { installClaudeCode, startProgram } from './builders/program'

beforeAll(async () => void (await findClaudeCode()), 600_000)

it('answers in two help windows at once, and ends each assistant with its window', async () => {
  const model = await startModelServer(function* ({ prompt, system, request }) {
    if (!system.includes("Ivra's help assistant")) return 'No instructions'
    if (prompt.includes('Thanks')) return 'You are welcome'
    if (prompt.includes('Go on')) return stallAfter('Let me see')
    if (JSON.stringify(request.messages).includes('image/png')) return 'A picture'
    const guide = yield { tool: 'Read', input: { file_path: 'docs/settings.md' } }
    return guide.includes('## Terminal') ? 'The guide has a section on it' : guide
  })
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, model.url)
  const { window } = await startProgram(place)
  const project = await window('/repository/shop')
  const assistants = () => processesWith(join(place.home, 'bin', 'claude')).length

  await project.getByRole('button', { name: 'Help' }).click()
  await project.getByRole('menuitem', { name: 'Ask Ivra' }).click()
  const plain = await window('/help')
  await plain.getByPlaceholder('Ask a question about Ivra...').and(plain.locator(':focus')).fill('What is this?')
  await pastePicture(plain)
  await plain.getByAltText('shot.png').waitFor()
  await plain.keyboard.press('Enter')

  await project.evaluate(() => WindowBridge.openHelp('Fonts & colors?'))
  const asked = await window('/help?q=')
  await asked.getByText('The guide has a section on it').waitFor()
  await plain.getByText('A picture').waitFor()
  expect(await asked.getByText('Fonts & colors?').count()).toBe(1)
  expect(await asked.getByText('A picture').count()).toBe(0)
  expect(assistants()).toBe(2)

  await plain.evaluate(() => WindowBridge.windowControls.close())
  await expect.poll(assistants, { timeout: 30_000 }).toBe(1)

  const composer = asked.getByRole('textbox', { name: 'Message' })
  await composer.fill('Go on')
  await composer.press('Enter')
  await asked.getByText('Let me').waitFor()
  await composer.press('Escape')
  await asked.getByText('Stopped.').waitFor()
  await composer.fill('Thanks')
  await composer.press('Enter')
  await asked.getByText('You are welcome').waitFor()
}, 180_000)
