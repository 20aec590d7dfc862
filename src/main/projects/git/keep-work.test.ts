import { execSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describeKeptWork } from '@shared/kept-work'
import { expect, it, onTestFinished, vi } from 'vitest'
import { addOrigin, createRepository, type TestRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { keepBranchTip, startSnapshot } from './keep-work'
import { listUncommittedWork } from './unsaved-work'

async function saveWork(worktree: string): Promise<void> {
  await keepBranchTip(worktree, 'main', 'refs/remotes/origin/main')
  await (await startSnapshot(worktree)).add(await listUncommittedWork(worktree))
}

const savedIn = ({ git }: TestRepository) => git('for-each-ref', '--format=%(objectname)', 'refs/ivra/saved')

it('saves uncommitted work so that it can be applied like a stash, also without an identity', async () => {
  const repository = await createRepository({ 'changed.txt': 'old', 'deleted.txt': 'old', 'folder/a.txt': 'old' })
  addOrigin(repository)
  const { path, git } = repository
  const write = (name: string, text: string) => writeFileSync(join(path, name), text)
  write('changed.txt', 'staged')
  git('add', 'changed.txt')
  write('changed.txt', 'new')
  rmSync(join(path, 'deleted.txt'))
  rmSync(join(path, 'folder'), { recursive: true })
  write('folder', 'a file now')
  write('grün 1.txt', 'untracked\n')
  mkdirSync(join(path, 'other repository'))
  git('init', '--quiet', 'other repository')
  const before = git('status', '--porcelain', '--no-renames')

  git('config', '--unset', 'user.name')
  git('config', 'core.autocrlf', 'true')
  git('config', 'core.safecrlf', 'true')
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(temporaryFolder(), 'none'))
  onTestFinished(() => void vi.unstubAllEnvs())
  await saveWork(path)
  expect(git('status', '--porcelain', '--no-renames')).toBe(before)

  git('reset', '--hard')
  git('clean', '-fd')
  const saved = savedIn(repository)
  git('stash', 'apply', saved)
  expect(readFileSync(join(path, 'changed.txt'), 'utf8')).toBe('new')
  expect(readFileSync(join(path, 'folder'), 'utf8')).toBe('a file now')
  expect(readFileSync(join(path, 'grün 1.txt'), 'utf8')).toBe('untracked\r\n')
  expect(git('ls-files', '--deleted')).toContain('deleted.txt')
  expect(git('show', `${saved}^2:changed.txt`)).toBe('staged')
})

it('saves the files of an unfinished merge', async () => {
  const repository = await createRepository({ 'a.txt': 'base' })
  await repository.commit('theirs', { 'a.txt': 'theirs' })
  await repository.commit('main', { 'a.txt': 'ours' })
  addOrigin(repository)
  expect(() => repository.git('merge', 'theirs')).toThrow()

  await saveWork(repository.path)
  expect(repository.git('show', `${savedIn(repository)}:a.txt`)).toContain('<<<<<<<')
})

it('saves commits that only a sandbox has, and none that were pushed', async () => {
  const repository = await createRepository()
  addOrigin(repository)
  await saveWork(repository.path)
  expect(savedIn(repository)).toBe('')

  await repository.commit('main', { 'a.txt': 'work' })
  const commit = repository.git('rev-parse', 'HEAD')
  repository.git('update-ref', 'refs/remotes/sandbox-a/main', commit)
  await saveWork(repository.path)
  expect(savedIn(repository)).toBe(commit)
})

it('names the size of large work, and the command that gives it up', async () => {
  const repository = await createRepository()
  const { path, git } = repository
  git('config', 'core.compression', '0')
  const save = async (megabytes: number) => {
    writeFileSync(join(path, 'model.bin'), Buffer.alloc(megabytes * 1024 * 1024))
    const snapshot = await startSnapshot(path)
    await snapshot.add(['model.bin'])
    return describeKeptWork(snapshot.kept())
  }
  expect(await save(1)).not.toContain(' MB')
  git('update-ref', '-d', `refs/ivra/saved/${savedIn(repository)}`)

  const text = await save(101)
  expect(text).toContain('They take up 101 MB.')
  execSync(/^git update-ref .+/m.exec(text)?.[0] ?? 'false', { cwd: path })
  expect(savedIn(repository)).toBe('')
})

it('downloads nothing for the size of commits in a partial clone', async () => {
  const hosted = await createRepository({ 'a.txt': 'one' })
  for (const text of ['two', 'three']) await hosted.commit('fix', { 'a.txt': text })
  hosted.git('config', 'uploadpack.allowFilter', 'true')
  const clone = temporaryFolder()
  hosted.git('clone', '--quiet', '--filter=blob:none', `file://${hosted.path}`, clone)
  hosted.git('-C', clone, 'update-ref', '-d', 'refs/remotes/origin/fix')
  rmSync(hosted.path, { recursive: true })

  expect(await keepBranchTip(clone, 'fix', 'refs/remotes/origin/main')).toEqual([
    expect.objectContaining({ size: expect.any(Number) }),
  ])
})
