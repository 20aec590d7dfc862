/*
 * Runs the reset handler on a real repository with a remote, using a fake endpoint that only hands
 * the handler over. The three calls share one repository and build on each other, so their order
 * matters: the first must leave the files for the second to remove.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { addOrigin, createRepository } from '../../../../test/builders/repository'
import { registerCapabilityReset } from './reset-capability'

type Reset = (window: undefined, level: string, repoPath: string) => Promise<void>

function resetOf(isPackaged: boolean): Reset {
  let reset: unknown
  // Registration calls `handle` before it returns, so `reset` is set by the time it is read.
  registerCapabilityReset(
    { handle: (_: string, answer: unknown) => (reset = answer) } as unknown as WindowEndpoint,
    isPackaged,
  )
  return reset as Reset
}

it('removes guardrails, then the whole directory, and pushes each, in development builds only', async () => {
  const repository = await createRepository({ 'a.txt': 'a' })
  const { path } = repository
  const remote = addOrigin(repository)
  writeFiles(path, { '.ivra/guardrails/a.yml': '', '.ivra/guardrails/notes.txt': '', '.ivra/guardrails/old/b.yml': '' })
  const has = (file: string) => existsSync(join(path, '.ivra', file))

  await resetOf(true)(undefined, 'TEAM', path)
  expect(has('guardrails/a.yml')).toBe(true)

  await resetOf(false)(undefined, 'GUARDRAILS', path)
  // Only `a.yml` goes: `notes.txt` has another ending, and `old/b.yml` lies in a subfolder.
  expect(['a.yml', 'notes.txt', 'old/b.yml'].map((file) => has(`guardrails/${file}`))).toEqual([false, true, true])

  await resetOf(false)(undefined, 'TEAM', path)
  expect(has('.')).toBe(false)
  // Read from the remote, newest first, which proves the pushes as well as the commits.
  expect((await git(remote, ['log', '-2', '--format=%s'])).stdout.trim().split('\n')).toEqual([
    'chore: reset .ivra for dev testing',
    'chore: reset guardrails for dev testing',
  ])
})
