import { chmodSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { writeFiles } from '../../../../test/builders/files'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { execStartupCommand } from '../windows/exec-command'
import { parseGitStatusPorcelain, STATUS_COMMAND, withoutOwnFiles } from '../worktree-status/read-status'
import { holdsWork, listUncommittedWork, stageWork } from './unsaved-work'

/** An agent's worktree with Ivra's files, which the branch lacks. */
async function setUp() {
  const project = await createTrackedProject()
  const { worktreePath } = await project.createTab('Worker', 'worker')
  const calls = plainCallsOf(project.registry, IvraDirectoryService)
  await calls.syncIvraDirectory({ directoryPath: worktreePath, mergeRecommendedPermissions: true })
  const git = (...args: string[]) => project.repository.git('-C', worktreePath, ...args)
  return {
    ...project,
    worktreePath,
    git,
    shown: () => withoutOwnFiles(worktreePath, parseGitStatusPorcelain(git(...STATUS_COMMAND))),
    staged: () => git('diff', '--cached', '--name-only').split('\n').filter(Boolean),
  }
}

it("keeps Ivra's own files out of the status and of what is staged, also when an agent staged them", async () => {
  const { worktreePath, git, shown, staged } = await setUp()
  expect(git('status', '--porcelain', '--untracked-files=all').split('\n').length).toBeGreaterThan(5)
  expect(await shown()).toMatchObject({ files: [], staged: 0, modified: 0, untracked: 0 })
  expect(await listUncommittedWork(worktreePath)).toEqual([])

  git('add', '--all')
  expect(await shown()).toMatchObject({ files: [], staged: 0 })
  writeFiles(worktreePath, { 'README.md': 'Changed', 'a b.txt': 'new', '.ivra/guardrails/lint.yml': 'run: lint' })
  const work = ['.ivra/guardrails/lint.yml', 'README.md', 'a b.txt']
  expect(await shown()).toMatchObject({ staged: 0, modified: 1, untracked: 2 })
  expect((await listUncommittedWork(worktreePath)).sort()).toEqual(work)
  await stageWork(worktreePath)
  expect(staged()).toEqual(work)

  writeFiles(worktreePath, { '.mcp.json': '{ "mcpServers": { "havrindel": {}, "shop": {} } }' })
  await stageWork(worktreePath)
  expect(staged()).toEqual(['.ivra/guardrails/lint.yml', '.mcp.json', 'README.md', 'a b.txt'])
})

it('leaves out files that git lists as modified only because its attributes were added later', async () => {
  const { repository, worktreePath, git, shown, staged } = await setUp()
  const mixed = 'one\r\ntwo\n'
  await repository.commit('legacy', {
    ...{ 'lines.txt': 'one\r\ntwo\r\n', 'mixed.txt': mixed, 'edited.txt': mixed, 'staged.txt': mixed },
    '.gitattributes': '# Attributes\r\n',
    ...{ 'model.bin': 'large', 'edited.bin': 'large', 'deleted.txt': mixed, 'mode.txt': mixed },
  })
  git('config', 'filter.lfs.clean', 'echo pointer')
  git('config', 'filter.lfs.smudge', 'exit 1')
  writeFiles(repository.path, { '.git/info/attributes': '* text eol=crlf\n*.bin filter=lfs -text\n' })
  git('reset', '--quiet', '--hard', 'legacy')
  // git compares the content of files whose time has changed.
  const touch = (file: string) => utimesSync(join(worktreePath, file), 1, 1)
  for (const file of ['.gitattributes', 'lines.txt', 'mixed.txt', 'model.bin', 'staged.txt']) touch(file)
  expect(git('diff', '--name-only').split('\n').length).toBeGreaterThan(3)
  expect([await shown(), await holdsWork(worktreePath)]).toMatchObject([{ files: [], modified: 0 }, false])

  writeFiles(worktreePath, { 'edited.txt': 'One\r\ntwo\r\n', 'edited.bin': 'LARGE' })
  chmodSync(join(worktreePath, 'mode.txt'), 0o755)
  rmSync(join(worktreePath, 'deleted.txt'))
  git('add', 'staged.txt')
  const work = ['deleted.txt', 'edited.bin', 'edited.txt', 'mode.txt', 'staged.txt']
  expect((await shown()).files.map(({ path }) => path).sort()).toEqual(work)
  expect((await listUncommittedWork(worktreePath)).sort()).toEqual(work)
  await stageWork(worktreePath)
  expect(staged()).toEqual(work)
})

it('stages files together with the attribute that converts them', async () => {
  const { repository, worktreePath, git, staged } = await setUp()
  await repository.commit('picture', { 'logo.png': 'picture' })
  git('config', 'filter.lfs.clean', 'echo pointer')
  git('reset', '--quiet', '--hard', 'picture')
  // `git lfs track '*.png'` does the same.
  writeFiles(worktreePath, { '.gitattributes': '*.png filter=lfs' })
  utimesSync(join(worktreePath, 'logo.png'), 1, 1)
  await stageWork(worktreePath)
  expect(staged()).toEqual(['.gitattributes', 'logo.png'])
})

it("makes way for a merge that brings Ivra's files, and stages them with it", async () => {
  const { worktreePath, repository, git, staged } = await setUp()
  await repository.commit('team', { 'README.md': 'theirs' })
  const brought = repository.git('diff', '--name-only', 'main', 'team').split('\n')
  expect(brought).toContain('.mcp.json')
  writeFiles(worktreePath, { 'README.md': 'ours' })
  git('commit', '--quiet', '--all', '--message', 'Ours')

  expect(await execStartupCommand(worktreePath, 'git', ['merge', 'team'], () => undefined)).toMatchObject({
    stdout: expect.stringContaining('CONFLICT'),
  })
  writeFiles(worktreePath, { 'README.md': 'both' })
  await stageWork(worktreePath)
  expect(staged()).toEqual(brought)
})

it("merges over a shared file to which only Ivra has added entries, but not over the user's", async () => {
  const { worktreePath, repository, git, registry } = await setUp()
  const file = '.claude/settings.json'
  await repository.commit('ours', { [file]: '{}' })
  git('reset', '--quiet', '--hard', 'ours')
  await plainCallsOf(registry, IvraDirectoryService).syncIvraDirectory({ directoryPath: worktreePath })
  expect(git('diff', '--name-only')).toBe(file)
  await repository.commit('team', { [file]: '{ "model": "x" }' })
  const merge = () => execStartupCommand(worktreePath, 'git', ['merge', 'team'], () => undefined)
  const text = readFileSync(join(worktreePath, file), 'utf8')

  writeFiles(worktreePath, { [file]: text.replace('{', '{ "language": "en",') })
  expect(await merge()).toMatchObject({ stderr: expect.stringContaining(file) })
  writeFiles(worktreePath, { [file]: text })
  expect(await merge()).toMatchObject({ exitCode: 0 })
  expect(git('show', `HEAD:${file}`)).toContain('model')
})

it("starts a tab's branch where tasks start, without the commits of the user's own branch", async () => {
  const { repository, id, registry } = await createTrackedProject()
  await repository.commit('private', { 'secret.txt': '' })
  const calls = plainCallsOf(registry, RepositoryWindowService)
  const { tab } = await calls.createTab({ repositoryWindowId: id, name: 'Pair', role: 'flex' })
  expect(repository.git('rev-parse', `${tab?.baseBranch}`)).toBe(repository.git('rev-parse', 'main'))
})
