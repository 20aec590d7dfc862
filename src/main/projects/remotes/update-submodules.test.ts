import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { holdsWork } from '../git/unsaved-work'
import { removeWorktree } from '../git/worktrees'
import { execStartupCommand } from '../windows/exec-command'
import { parseGitStatusPorcelain, STATUS_COMMAND, withoutOwnFiles } from '../worktree-status/read-status'
import { updateSubmodules } from './update-submodules'

const loginFor = () => undefined

/** A project with the submodule "lib", and an agent's worktree that has its files. `release` moves the project to a new commit. */
async function setUp() {
  const library = await createRepository({ 'lib.txt': '1' })
  const { git, commit } = await createRepository()
  const allowed = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']
  git(...allowed, 'add', library.path, 'lib')
  git('commit', '--quiet', '--message', 'Use the library')
  const worktree = join(temporaryFolder(), 'tab')
  git('worktree', 'add', '--quiet', '-b', 'tab', worktree)
  const inTab = (...args: string[]) => git('-C', worktree, ...args)
  inTab(...allowed, 'update', '--init')

  async function release(version: string): Promise<string> {
    await library.commit('main', { 'lib.txt': version })
    git('-C', 'lib', 'pull', '--quiet', 'origin', 'main')
    await commit('main', { 'version.txt': version })
    return library.git('rev-parse', 'HEAD')
  }
  return { worktree, inTab, release, versionOf: () => inTab('-C', 'lib', 'rev-parse', 'HEAD') }
}

it('brings submodules along with a merge, but not one that the agent has moved or works in', async () => {
  const { worktree, inTab, release, versionOf } = await setUp()
  const merge = () => execStartupCommand(worktree, 'git', ['merge', 'main', '--no-edit'], loginFor)
  writeFiles(join(worktree, 'lib'), { 'build.log': '' })
  const second = await release('2')
  expect(await merge()).toMatchObject({ exitCode: 0 })
  expect([versionOf(), inTab('diff', '--name-only')]).toEqual([second, ''])

  inTab('-C', 'lib', 'checkout', '--quiet', 'HEAD~1')
  const chosen = versionOf()
  await release('3')
  await merge()
  expect(versionOf()).toBe(chosen)

  writeFiles(join(worktree, 'lib'), { 'lib.txt': 'edited' })
  await updateSubmodules(worktree, loginFor)
  expect(versionOf()).toBe(chosen)
  inTab('-C', 'lib', 'checkout', '--quiet', '--force', 'HEAD')
  await updateSubmodules(worktree, loginFor)
  expect(inTab('diff', '--name-only')).toBe('')
})

it("counts a submodule as the agent's work only when the agent has moved it", async () => {
  const { worktree, inTab, release } = await setUp()
  await release('2')
  writeFiles(join(worktree, 'lib'), { 'build.log': '' })
  inTab('merge', '--quiet', 'main')
  expect(inTab('diff', '--name-only')).toBe('lib')
  expect(await holdsWork(worktree)).toBe(false)
  // With the worktree, git would delete the untracked file.
  expect(await removeWorktree(worktree, worktree)).toBe(false)

  inTab('-C', 'lib', 'commit', '--quiet', '--allow-empty', '--message', 'Mine')
  expect(await holdsWork(worktree)).toBe(true)
})

it('shows edits and new commits in a submodule as unsaved changes, but not its build output', async () => {
  const { worktree, inTab } = await setUp()
  const shown = async () => (await withoutOwnFiles(worktree, parseGitStatusPorcelain(inTab(...STATUS_COMMAND)))).files
  writeFiles(join(worktree, 'lib'), { 'build.log': '' })
  expect(inTab('status', '--porcelain')).toBe('M lib')
  expect(await shown()).toEqual([])

  writeFiles(join(worktree, 'lib'), { 'lib.txt': 'edited' })
  expect(await shown()).toMatchObject([{ path: 'lib' }])
  inTab('-C', 'lib', 'commit', '--quiet', '--all', '--message', 'Mine')
  expect(await shown()).toMatchObject([{ path: 'lib' }])
})
