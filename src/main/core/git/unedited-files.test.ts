import { execFileSync } from 'node:child_process'
import { readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { git } from './git'
import { findUneditedFiles, overUneditedFiles } from './unedited-files'

/** A repository whose files are listed as modified, because Git LFS was to hold them only later. `next` changes them all. */
async function setUp(names: string[]) {
  const filesWith = (text: string) => Object.fromEntries(names.map((name) => [name, text]))
  const repository = await createRepository(filesWith('old'))
  await repository.commit('next', filesWith('new'))
  repository.git('checkout', '--quiet', 'main')
  repository.git('config', 'filter.lfs.clean', 'echo pointer')
  writeFiles(repository.path, { '.git/info/attributes': '*.bin filter=lfs' })
  for (const name of names) utimesSync(join(repository.path, name), 1, 1)
  const merge = () => git(repository.path, ['merge', '--ff-only', 'next'], { env: { ...process.env, LC_ALL: 'C' } })
  return {
    textOf: (name: string) => readFileSync(join(repository.path, name), 'utf8'),
    merge: () => overUneditedFiles(repository.path, merge),
    path: repository.path,
  }
}

it.each([
  { names: ['a.bin', ':!a.bin', '*.bin', '-a.bin', ' a .bin', 'a\nb.bin', 'c.bin', 'd.bin'] },
  // More than a command line can name.
  { names: Array.from({ length: 250 }, (_, index) => `${index}.bin`) },
])('finds the unedited among $names.length modified files', async ({ names }) => {
  const { path } = await setUp(names)
  const [edited = '', deleted = '', ...unedited] = names.toReversed()
  writeFiles(path, { [edited]: 'edited' })
  rmSync(join(path, deleted))
  expect(await findUneditedFiles(path, names)).toEqual(new Set(unedited))
})

it('merges over more files than git names in its refusal', async () => {
  const names = Array.from({ length: 50 }, (_, index) => `${'long-'.repeat(40)}${index}.bin`)
  const { merge, textOf } = await setUp(names)
  await merge()
  expect(names.filter((name) => textOf(name) !== 'new')).toEqual([])
})

it('refuses to merge over a file that is edited while the files are compared', async () => {
  const { merge, textOf, path } = await setUp(['a.bin', 'b.bin'])
  const programs = temporaryFolder()
  const program = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  const edit = `if [ "$3" = hash-object ]; then echo edited > '${join(path, 'a.bin')}'; fi`
  writeFileSync(join(programs, 'git'), `#!/bin/sh\n'${program}' "$@" || exit\n${edit}\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())

  await expect(merge()).rejects.toThrow('would be overwritten by merge')
  expect([textOf('a.bin'), textOf('b.bin')]).toEqual(['edited\n', 'old'])
})

it('leaves all files in place when one of them cannot be removed', async () => {
  const { textOf, path } = await setUp(['a.bin', 'b.bin'])
  const merge = () => Promise.reject(new Error(REFUSAL))
  await expect(overUneditedFiles(path, merge, async () => true)).rejects.toThrow('ENOENT')
  // Other removals could still be under way.
  await setTimeout(100)
  expect([textOf('a.bin'), textOf('b.bin')]).toEqual(['old', 'old'])
})

const REFUSAL =
  'Your local changes to the following files would be overwritten by merge:\n\ta.bin\n\tmissing.bin\n\tb.bin\n'
