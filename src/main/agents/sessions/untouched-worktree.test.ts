import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { staysUntouched } from './untouched-worktree'

it('notices edits and commits in a worktree, but no output in ignored files', async () => {
  const { path, git } = await createRepository({ '.gitignore': '*.log\n' })
  const write = (file: string) => writeFileSync(join(path, file), file)
  const isUntouchedBy = (change: () => unknown) => staysUntouched(path, async () => change())
  write('draft.txt')

  expect(await isUntouchedBy(() => write('server.log'))).toBe(true)
  expect(await isUntouchedBy(() => write('draft.txt'))).toBe(false)
  expect(await isUntouchedBy(() => write('new.txt'))).toBe(false)
  expect(await isUntouchedBy(() => git('commit', '--quiet', '--allow-empty', '--message', 'Theirs'))).toBe(false)
})
