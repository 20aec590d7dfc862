import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { checkWorktreeDirectory } from './worktree-directory'

it('accepts a directory that can be created, and refuses one below a file', () => {
  expect(() => checkWorktreeDirectory(join(tmpdir(), 'not', 'there', 'yet'))).not.toThrow()
  expect(() => checkWorktreeDirectory(join(process.execPath, 'trees'))).toThrow(/^Worktrees cannot be created in/)
})
