import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from './builders/temporary-folder'

it.each([
  ['20.18.3', false],
  ['20.19.0', true],
  ['21.7.3', false],
  ['22.12.0', false],
  ['22.13.0', true],
  ['23.11.0', false],
  ['24.0.0', true],
  ['26.1.0', true],
])('sets up with Node.js %s: %s', (node, isAccepted) => {
  const script = `
    Object.defineProperty(process, 'versions', { value: { ...process.versions, node: '${node}' } })
    const { setUp } = await import('./scripts/setup.mjs')
    await setUp()`
  const { status, stderr } = spawnSync(process.execPath, ['--input-type=module', '--eval', script], {
    encoding: 'utf8',
  })
  if (isAccepted) expect([status, stderr]).toEqual([0, ''])
  else expect([status, stderr]).toEqual([1, expect.stringMatching(`this is ${node}. Install .* https://nodejs.org`)])
})

it('installs the packages again when another package manager has replaced SQLite', { timeout: 120_000 }, () => {
  const checkout = temporaryFolder()
  const write = (path: string, text: string) => writeFileSync(join(checkout, path), text)
  const setUp = () => {
    const script = "const { setUp } = await import('./scripts/setup.mjs'); await setUp('packages')"
    const args = ['--input-type=module', '--eval', script]
    const { status, stdout, stderr } = spawnSync(process.execPath, args, { cwd: checkout, encoding: 'utf8' })
    return [status, stdout.includes('Installing the packages'), stderr.trim()]
  }
  cpSync('scripts/setup.mjs', join(checkout, 'scripts/setup.mjs'))
  mkdirSync(join(checkout, 'sqlite'))
  write('sqlite/package.json', '{ "name": "better-sqlite3", "version": "1.0.0" }')
  write('sqlite/index.js', 'module.exports = () => {}')
  write('package.json', '{ "dependencies": { "better-sqlite3": "file:sqlite" } }')
  write('.npmrc', 'install-links=true\noffline=true\naudit=false')
  execFileSync('npm', ['install'], { cwd: checkout, stdio: 'ignore', shell: process.platform === 'win32' })
  expect(setUp()).toEqual([0, false, ''])

  const unbuilt = "throw new Error('Not built')"
  rmSync(join(checkout, 'node_modules/better-sqlite3'), { recursive: true })
  mkdirSync(join(checkout, 'node_modules/better-sqlite3'))
  write('node_modules/better-sqlite3/index.js', unbuilt)
  expect(setUp()).toEqual([0, true, ''])
  expect(setUp()).toEqual([0, false, ''])

  write('sqlite/index.js', unbuilt)
  rmSync(join(checkout, 'node_modules'), { recursive: true })
  const advice = 'SQLite cannot be loaded. Delete node_modules and start again.'
  for (const _ of ['at first', 'again']) expect(setUp()).toEqual([1, true, advice])
})
