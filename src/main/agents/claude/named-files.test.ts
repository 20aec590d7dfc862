import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { PermissionUpdate } from '@anthropic-ai/claude-agent-sdk/core'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { suggestedRules, toRuleText } from './allow-rules'
import { allowNamedFiles } from './named-files'

// The suggested directories and the paths are those of Claude Code 2.1.358.
it.each([
  { call: 'cp /app/.env .env', directory: '/app', asked: '/app/.env', files: ['/app/.env'] },
  { call: 'cp "../app/my notes" .', directory: '/app', asked: '/app/my notes', files: ['/app/my notes'] },
  {
    call: '[ -d /app/src ] && cp /app/.env "/app/my notes" .',
    ...{ directory: '/app', asked: '/app/.env', files: ['/app/.env', '/app/my notes'] },
  },
  { call: 'cp /real/.env .', directory: '/real', asked: '/real/.env', files: ['/real/.env'] },
  { call: 'cp /notes .', directory: '', asked: '/notes', files: ['/notes'] },
  { call: 'cp a.ts /app/src', directory: '/app/src', asked: '/app/src', files: [] },
  { call: 'cp /app/* .', directory: '/app', asked: '/app/*', files: [] },
  { call: { file_path: '/app/src/b.ts' }, directory: '/app/src', files: ['/app/src/b.ts'] },
  { call: { file_path: '/other/b.ts' }, directory: '/other', files: ['/other/**'] },
])('always allows edits of $files for $call', async ({ call, directory, asked, files }) => {
  const folder = temporaryFolder()
  writeFiles(folder, { 'real/.env': '', 'real/my notes': '', 'real/src/a.ts': '' })
  symlinkSync(join(folder, 'real'), join(folder, 'app'))
  const at = (path: string) => folder + path
  const isCommand = typeof call === 'string'
  const input = isCommand ? { command: call.replaceAll(/(?<=[ "])\//g, at('/')) } : { file_path: at(call.file_path) }
  const suggestions: PermissionUpdate[] = [
    { type: 'addDirectories', directories: [at(directory)], destination: 'session' },
  ]

  const narrowed = await allowNamedFiles({ input, suggestions, blockedPath: asked && at(asked) }, at('/app'))
  const rules = suggestedRules('Bash', input, narrowed).map(toRuleText)
  expect(rules).toEqual(files.map((path) => `Edit(/${at(path)})`))
})
