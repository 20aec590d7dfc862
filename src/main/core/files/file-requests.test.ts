import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { listRepositoryFiles, readSmallFile } from './file-requests'

it('lists what git would track with the directories above it, whatever the letters', async () => {
  const repository = temporaryFolder()
  execFileSync('git', ['init', '-q'], { cwd: repository })
  mkdirSync(join(repository, 'a/b'), { recursive: true })
  for (const file of ['a/b/c.txt', 'd.txt', 'übung "1".md', 'ignored.log']) writeFileSync(join(repository, file), '')
  writeFileSync(join(repository, '.gitignore'), '*.log\n')

  const files = await listRepositoryFiles(repository)

  expect(files).toEqual(['.gitignore', 'a', 'a/b', 'a/b/c.txt', 'd.txt', 'übung "1".md'])
})

it('reads files of up to 500,000 bytes', async () => {
  const file = join(temporaryFolder(), 'large.txt')
  writeFileSync(file, 'x'.repeat(500_000))
  expect(await readSmallFile(file)).toHaveLength(500_000)

  writeFileSync(file, 'x'.repeat(500_001))
  await expect(readSmallFile(file)).rejects.toThrow('File exceeds 500KB size limit (500001 bytes)')
})
