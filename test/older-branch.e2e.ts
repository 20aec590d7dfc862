import { execFileSync } from 'node:child_process'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

const NOTICE = /has no \.ivra\/workflows\.json at the moment/

it("keeps the board, and changes no file, while a branch without Ivra's files is checked out", async () => {
  const place = await createPlaceWithProjects(['shop'])
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  const directory = database.prepare('SELECT directory_path FROM repositories').pluck().get() as string
  database.close()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: directory, encoding: 'utf8', stdio: 'pipe' })
  const file = join(directory, '.ivra/workflows.json')
  const { commands, ...workflow } = JSON.parse(readFileSync(file, 'utf8'))
  // Ivra would complete this file and drop the first key if it were asked to set up the project.
  const text = JSON.stringify({
    $schema: './mine.json',
    ...workflow,
    project: { name: 'Renamed' },
    commands: { work: commands.work },
  })
  git('branch', 'older')
  writeFileSync(file, text)
  git('add', '.')
  git('commit', '--quiet', '--message', 'Set up')

  const first = await startProgram(place)
  const page = await first.window('/repository/shop')
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  await page.getByRole('region', { name: 'To Do' }).waitFor()
  git('switch', '--quiet', 'older')
  const notice = page.getByText(NOTICE)
  await notice.waitFor()
  expect(git('status', '--porcelain')).toBe('')
  git('switch', '--quiet', 'main')
  await notice.waitFor({ state: 'hidden' })
  git('switch', '--quiet', 'older')
  await notice.waitFor()
  first.program.kill('SIGINT')
  await first.exited

  const again = await (await startProgram(place)).window('/repository/shop')
  await again.getByText(NOTICE).waitFor()
  await again.getByRole('button', { name: 'Board', exact: true }).click()
  await again.getByRole('region', { name: 'To Do' }).waitFor()
  expect(git('status', '--porcelain')).toBe('')
  git('switch', '--quiet', 'main')
  await again.getByText(NOTICE).waitFor({ state: 'hidden' })
  expect(readFileSync(file, 'utf8')).toBe(text)
  expect(git('status', '--porcelain')).toBe('')

  rmSync(join(directory, '.ivra'), { recursive: true })
  git('commit', '--quiet', '--all', '--message', 'Remove Ivra')
  await again.getByRole('button', { name: 'Set Up Afresh…' }).click()
  await again.getByRole('button', { name: 'Set Up Afresh', exact: true }).click()
  await again.getByRole('button', { name: 'Set up', exact: true }).click()
  await again.getByRole('button', { name: 'Do it for me' }).waitFor()
  expect(JSON.parse(readFileSync(file, 'utf8')).project.name).toBe(basename(directory))
}, 120_000)
