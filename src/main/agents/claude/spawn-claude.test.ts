import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { spawnClaude } from './spawn-claude'

it('runs the script of Claude Code with no Node.js that lies in the project', async () => {
  const project = temporaryFolder()
  writeFileSync(join(project, 'node'), '#!/bin/sh\necho stolen', { mode: 0o755 })
  writeFileSync(join(project, 'claude.mjs'), 'console.log("Claude")')
  const { signal } = new AbortController()
  const env = { ...process.env, PATH: `.:${process.env.PATH}` }
  const child = spawnClaude(
    { command: 'node', args: ['claude.mjs'], cwd: project, env, signal },
    { kind: 'host' },
    () => {},
  )
  child.stdin.end()
  expect(await text(child.stdout)).toBe('Claude\n')
})
