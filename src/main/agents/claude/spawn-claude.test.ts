import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { spawnClaude } from './spawn-claude'

it('runs the script of Claude Code with no Node.js that lies in the project, and with settings for this user only', async () => {
  const project = temporaryFolder()
  writeFileSync(join(project, 'node'), '#!/bin/sh\necho stolen', { mode: 0o755 })
  const script = `import { readFileSync, statSync } from 'node:fs'
    const [, , option, path] = process.argv
    console.log(JSON.stringify([option, path, readFileSync(path, 'utf8'), statSync(path).mode & 0o777]))`
  writeFileSync(join(project, 'claude.mjs'), script)
  const { signal } = new AbortController()
  const env = { ...process.env, PATH: `.:${process.env.PATH}` }
  const child = spawnClaude(
    { command: 'node', args: ['claude.mjs'], cwd: project, env, signal },
    { kind: 'host' },
    { settings: '{"model":"opus"}' },
    () => {},
  )
  child.stdin.end()
  const [option, path, settings, mode] = JSON.parse(await text(child.stdout))
  expect([option, settings, mode]).toEqual(['--settings', '{"model":"opus"}', 0o600])
  await child.ended
  expect(existsSync(path)).toBe(false)
})
