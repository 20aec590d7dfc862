import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, it, onTestFinished } from 'vitest'
import { processesWith } from './builders/processes'
import { createPlace, installAgentAndIdentity, startProgram } from './builders/program'
import { acceptAgreement } from './builders/start-page'

it('asks for the agreement at the first start only, and then for what the machine still lacks', async () => {
  const place = createPlace()
  const first = await startProgram(place)
  const page = await first.window('/startup')
  await acceptAgreement(page)
  await page.getByText('Install a coding agent', { exact: true }).waitFor()

  first.program.kill('SIGINT')
  expect(await first.exited).toBe(0)
  expect(processesWith(place.dataDir)).toEqual([])
  expect(existsSync(join(place.dataDir, 'havrindel.db-wal'))).toBe(false)

  installAgentAndIdentity(place)
  damageTabs(join(place.dataDir, 'havrindel.db'))
  const second = await startProgram(place)
  const again = await second.window('/startup')
  const dialog = await again.context().waitForEvent('page', { predicate: (page) => page !== again })
  await dialog.getByRole('button', { name: 'Repair' }).click()
  await again
    .getByText(/project/i)
    .first()
    .waitFor()
  expect(await again.getByText('Accept & Continue').count()).toBe(0)
})

function damageTabs(path: string): void {
  const database = new Database(path)
  const sql = "SELECT rootpage FROM sqlite_master WHERE name = 'repository_window_tab'"
  const page = database.prepare(sql).pluck().get() as number
  database.close()
  const bytes = readFileSync(path)
  writeFileSync(path, bytes.fill(0xff, (page - 1) * 4096, page * 4096))
}

it('shows the failing stage and its reason, and changes nothing', async () => {
  const place = createPlace()
  mkdirSync(place.dataDir)
  const path = join(place.dataDir, 'havrindel.db')
  const database = new Database(path)
  database.exec('CREATE TABLE repositories (mine TEXT)')

  const { window, startupLog, program, exited } = await startProgram(place)
  const page = await window('/startup')
  await page.getByText(/Migration failed: Migration 000002_create_repositories.sql failed/).waitFor()
  expect(startupLog()).toContain('POST-LEGAL FAIL: pipeline returned error: Migration failed')
  expect(database.pragma('table_info(repositories)')).toMatchObject([{ name: 'mine' }])
  program.kill('SIGINT')
  expect(await exited).toBe(1)
})

it.each([
  [['--data-dir=/somewhere']],
  [['--data-dir']],
  [['--data-dir', '--remote-debugging-port=0']],
  [['/somewhere']],
])('refuses to start with %j, and leaves the real data alone', (args) => {
  const { home } = createPlace()
  const { status, stderr } = spawnSync(process.execPath, ['dist/main/entry.mjs', ...args], { env: { HOME: home } })
  expect([status, `${stderr}`]).toEqual([1, expect.stringContaining('--data-dir <folder>')])
  expect(readdirSync(home)).toEqual([])
})

it('starts again after it was killed at any moment of a start', async () => {
  const place = createPlace()
  for (const moment of [150, 400, 650, 900, 1150]) {
    const { program, exited } = await startProgram(place)
    await new Promise((resolve) => setTimeout(resolve, moment))
    program.kill('SIGKILL')
    await exited
  }

  const { window } = await startProgram(place)
  await (await window('/startup')).getByRole('button', { name: 'Accept & Continue' }).waitFor()
})

it('brings the running window to the front when it is started again, and ends', async () => {
  const place = createPlace()
  const first = await startProgram(place)
  await first.window('/startup')
  const second = await startProgram(place)
  expect(await second.exited).toBe(0)
  expect(second.output()).toMatch(/already running with .*; its window comes to the front\.\n$/)
  expect(first.program.exitCode).toBeNull()
  expect(existsSync(join(place.dataDir, 'logs', 'startup-previous.log'))).toBe(false)

  // As if the program had been started before the latest build.
  utimesSync(join(place.dataDir, 'desktop', 'instance.address'), 0, 0)
  const updated = await startProgram(place)
  expect(await updated.exited).toBe(0)
  expect(updated.output()).toContain('Quit it first to use the new version.')
})

it('ends with its last window, also before the agreement is accepted', async () => {
  const place = createPlace()
  const { window, exited } = await startProgram(place)
  const page = await window('/startup')
  await page.getByRole('button', { name: 'Accept & Continue' }).waitFor()
  await page.evaluate(() => WindowBridge.openLegalDocument('terms'))
  const terms = await window('/legal/terms')
  await terms.getByText('TERMS OF SERVICE').first().waitFor()

  await Promise.all([page.waitForEvent('close'), page.evaluate(() => WindowBridge.windowControls.close())])
  await terms.evaluate(() => WindowBridge.windowControls.close()).catch(() => {})
  expect(await exited).toBe(0)
  expect(processesWith(place.dataDir)).toEqual([])
})

it('ends when it is told to while the browser does not come up', async () => {
  const place = createPlace()
  mkdirSync(join(place.home, 'bin'))
  writeFileSync(join(place.home, 'bin', 'google-chrome'), '#!/bin/sh\nwhile :; do sleep 0.1; done\n', { mode: 0o755 })
  const { program, exited } = await startProgram(place)
  await expect.poll(() => existsSync(join(place.dataDir, 'logs', 'startup.log')), { timeout: 10_000 }).toBe(true)
  // The log is made in the same breath in which it begins to listen for signals, and an answer comes after that only.
  const [browser] = processesWith('--app=').filter(({ commandLine }) => commandLine.includes(place.dataDir))
  const [, address = ''] = /--app=(\S+)/.exec(browser?.commandLine ?? '') ?? []
  expect((await fetch(address)).status).toBe(200)

  program.kill('SIGTERM')
  expect(await exited).toBe(0)
  await expect.poll(() => processesWith(place.dataDir)).toEqual([])
})

// npm has no time to pass on the second.
it.each(['SIGTERM', 'SIGKILL'] as const)('ends when npm is ended by %s', async (signal) => {
  const { dataDir, home } = createPlace()
  const npm = spawn('npm', ['start', '--', '--data-dir', dataDir], {
    env: { ...process.env, HOME: home, DISPLAY: '', WAYLAND_DISPLAY: '' },
    stdio: ['ignore', 'pipe', 'inherit'],
    detached: true,
  })
  onTestFinished(() => {
    try {
      process.kill(-Number(npm.pid), 'SIGKILL')
    } catch {
      // Its whole group has ended, as it should.
    }
  })
  for await (const text of npm.stdout) if (`${text}`.includes('runs without a display')) break
  npm.kill(signal)
  await once(npm, 'exit')
  await expect.poll(() => processesWith(dataDir), { timeout: 10_000 }).toEqual([])
})
