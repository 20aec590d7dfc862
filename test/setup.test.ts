import { spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'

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
