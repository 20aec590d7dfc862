import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { writeFiles } from './builders/files'
import { createPlace, installAgentAndIdentity, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { acceptAgreement, chooseProjectFolder } from './builders/start-page'
import { temporaryFolder } from './builders/temporary-folder'

it('adds a repository, and shows its window at the same place after the next start', async () => {
  const place = createPlace()
  installAgentAndIdentity(place)
  const repository = await createRepository({ 'a.txt': 'a' })
  repository.git('checkout', '--quiet', '-b', 'feature_'.repeat(20))

  const first = await startProgram(place)
  const page = await first.window('/startup')
  await acceptAgreement(page)
  await chooseProjectFolder(page, repository.path)
  const note = page.getByText('on the branch "feature_')
  expect(await note.evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)
  await page.getByRole('button', { name: 'Add Project' }).click()

  const project = await first.window('/repository/')
  await project.getByRole('menuitem', { name: 'File' }).waitFor()
  await moveWindow(project, { left: 60, top: 40, width: 1100, height: 750 })
  const boundsOf = (window: Page) => () => window.evaluate(() => WindowBridge.getWindowBounds())
  const bounds = { x: 60, y: 40, width: 1100, height: 750 }
  await expect.poll(boundsOf(project)).toEqual(bounds)
  await expect.poll(() => repository.git('log', '-1', '--format=%s')).toContain('configure ivra')
  // The repository itself, two workers and a reviewer.
  await expect.poll(() => repository.git('worktree', 'list').split('\n')).toHaveLength(4)
  first.program.kill('SIGINT')
  expect(await first.exited).toBe(0)

  const second = await startProgram(place)
  const again = await second.window('/repository/')
  await expect.poll(boundsOf(again)).toEqual(bounds)
  second.program.kill('SIGINT')
  await second.exited
})

it('publishes none of the files of a clone whose origin is empty, and says how to push them', async () => {
  const place = createPlace()
  installAgentAndIdentity(place)
  const folder = temporaryFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim()
  git('init', '--quiet', '--bare', 'origin')
  git('clone', '--quiet', 'origin', 'shop')
  writeFiles(folder, { 'shop/.env': 'TOKEN=secret', 'shop/index.ts': 'export {}' })

  const { window } = await startProgram(place)
  const page = await window('/startup')
  await acceptAgreement(page)
  await page.getByRole('button', { name: 'New project' }).waitFor()
  await chooseProjectFolder(page, join(folder, 'shop'))
  await page.getByText('All files in this folder go into a first commit').waitFor()
  await page.getByRole('button', { name: 'Add Project' }).click()

  const project = await window('/repository/')
  await project.getByText("Ivra's files are committed, but not pushed").waitFor()
  await project.getByText('git push --set-upstream origin main').waitFor()
  expect(git('-C', 'shop', 'log', '--format=%s')).toBe('chore: configure ivra agent directory\nfirst commit')
  expect(git('-C', 'origin', 'for-each-ref')).toBe('')
})

async function moveWindow(page: Page, bounds: { left: number; top: number; width: number; height: number }) {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds })
}
