import { rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createRepository, type TestRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { checkSharedConfig } from './shared-config'
import { listWorktrees } from './worktree-list'

/** Runs tests that create a repository, as an agent's commit does when they belong to the project's hook. */
const HOOK = `#!/bin/sh
cd "$(mktemp -d "$1/XXXXXX")" && git init --quiet
git config user.name Test && git config user.email test@test && git config tag.gpgSign false
`

/** Commits in a linked worktree, with the hook above. */
function commitAsAgent({ path, git }: TestRepository) {
  const folder = temporaryFolder()
  writeFileSync(join(path, '.git/hooks/pre-commit'), HOOK.replace('$1', folder), { mode: 0o755 })
  const worktree = join(folder, 'agent')
  git('worktree', 'add', '--quiet', '--detach', worktree)
  git('-C', worktree, 'commit', '--quiet', '--allow-empty', '--message', 'Work')
  return worktree
}

const authorOf = ({ git }: TestRepository) => git('config', '--local', '--list').match(/^(user|tag)\..*/gm) ?? []

it.each([
  {
    own: 'an author of its own',
    change: ['user.name', 'Ada'],
    author: ['user.name=Ada', 'user.email=test@example.com'],
  },
  { own: 'no author of its own', change: ['--remove-section', 'user'], author: [] },
])("undoes what a hook's tests have set in a repository with $own", async ({ change, author }) => {
  const repository = await createRepository()
  await checkSharedConfig(repository.path)
  repository.git('config', ...change)
  await checkSharedConfig(repository.path)

  const worktree = commitAsAgent(repository)
  expect(() => repository.git('status')).toThrow('must be run in a work tree')
  const lists = await Promise.all([listWorktrees(worktree), listWorktrees(repository.path)])
  expect(lists.map((list) => list.map(({ path }) => path))).toEqual(Array(2).fill([repository.path, worktree]))
  expect(repository.git('status', '--porcelain')).toBe('')
  expect(authorOf(repository)).toEqual(author)

  repository.git('config', 'user.name', 'Test') // By a test whose `git init` has been undone already.
  await checkSharedConfig(repository.path)
  expect(authorOf(repository)).toEqual(author)
})

it("keeps the user's new author, but not the one that a later test of the same hook sets", async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const repository = await createRepository()
  const { path, git } = repository
  const author = authorOf(repository)
  await checkSharedConfig(path)
  commitAsAgent(repository)
  const testAuthor = authorOf(repository)
  await checkSharedConfig(path)

  vi.advanceTimersByTime(60_000)
  for (const setting of testAuthor) git('config', ...setting.split('='))
  await checkSharedConfig(path)
  expect(authorOf(repository)).toEqual(author)

  git('config', 'user.email', 'ada@example.com')
  await checkSharedConfig(path)
  git('config', 'core.bare', 'true')
  await checkSharedConfig(path)
  expect(git('config', 'user.email')).toBe('ada@example.com')
})

it('brings the files of merges that came while the repository was bare, unless the user has staged something since', async () => {
  const { path, git, commit } = await createRepository({ 'a.txt': 'a', 'b.txt': 'b' })
  const begin = git('rev-parse', 'HEAD')
  await commit('main', { 'a.txt': 'merged', 'new.txt': 'new' })
  git('reset', '--quiet', '--hard', begin)
  writeFileSync(join(path, 'b.txt'), "The user's")
  const status = async (indexTime: Date) => {
    git('config', 'core.bare', 'true')
    git('update-ref', 'refs/heads/main', 'ORIG_HEAD')
    utimesSync(join(path, '.git/index'), indexTime, indexTime)
    await checkSharedConfig(path)
    return git('status', '--porcelain')
  }
  expect(await status(new Date(Date.now() + 60_000))).toBe('M  a.txt\n M b.txt\nD  new.txt')
  expect(await status(new Date(0))).toBe('M b.txt')
})

it('leaves a repository bare that is so on purpose', async () => {
  const { path, git } = await createRepository()
  const folder = temporaryFolder()
  git('clone', '--quiet', '--bare', '.', join(folder, '.git'))
  git('-C', folder, 'worktree', 'add', '--quiet', 'main')
  git('worktree', 'add', '--quiet', '-b', 'work', join(folder, 'work'))
  git('config', 'core.bare', 'true')
  rmSync(join(path, 'README.md'))

  expect((await listWorktrees(folder)).map((each) => each.path)).toEqual([join(folder, 'main')])
  expect((await listWorktrees(path)).map((each) => each.path)).toEqual([join(folder, 'work')])
  expect(await checkSharedConfig(join(folder, 'main'))).toBe(false)
  expect(git('-C', folder, 'config', 'core.bare') + git('config', 'core.bare')).toBe('truetrue')
})
