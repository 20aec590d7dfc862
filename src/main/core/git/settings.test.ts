import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { addOrigin, createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { git } from './git'

/** Each changes the outcome of one of the commands below. */
const CONFIGURATION = `
[user]
  name = Ada
  email = ada@example.com
[push]
  followTags = true
[fetch]
  prune = true
[submodule]
  recurse = true
[clone]
  defaultRemoteName = upstream
[merge]
  ff = only
  autoStash = true
[rebase]
  updateRefs = true
[branch]
  autoSetupMerge = always
[commit]
  cleanup = strip
[i18n]
  commitEncoding = ISO-8859-1
  logOutputEncoding = ISO-8859-1
[log]
  showSignature = true
[diff]
  noprefix = true
  mnemonicPrefix = true
  submodule = log
  ignoreSubmodules = all
[color]
  ui = always
  branch = always
  diff = always
[column]
  ui = always
`

const SIGNATURE = 'gpgsig -----BEGIN SSH SIGNATURE-----\n AAAA\n -----END SSH SIGNATURE-----'

it("runs git commands with the same outcome whatever the user's configuration says", async () => {
  const library = await createRepository()
  const repository = await createRepository({ 'a.txt': 'a\n', 'long.txt': 'line\n'.repeat(20) })
  const { path, git: raw } = repository
  const inLibrary = (...args: string[]) => raw('-C', 'lib', ...args)
  raw('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'lib')
  raw('commit', '--quiet', '--message=Add a submodule')
  raw('branch', 'old')
  await repository.commit('feature', { 'a.txt': 'feature\n' })
  raw('branch', 'middle')
  raw('mv', 'long.txt', 'moved.txt')
  await repository.commit('feature', { 'b.txt': 'b\n' })
  await repository.commit('main', { 'long.txt': `${'line\n'.repeat(20)}end\n` })
  const origin = addOrigin(repository)
  raw('tag', '--annotate', '--message=Next', 'v2')
  const signed = `${raw('cat-file', 'commit', 'HEAD')}\n`.replace('\n\n', `\n${SIGNATURE}\n\n`)
  inLibrary('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '--quiet', '--allow-empty', '--message=Newer')
  const [moved, middle] = [inLibrary('rev-parse', 'HEAD'), raw('rev-parse', 'middle')]

  const folder = temporaryFolder()
  writeFileSync(join(folder, 'gitconfig'), CONFIGURATION)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'gitconfig'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const run = async (...args: string[]) => (await git(path, args)).stdout.trim()
  const outcome: Record<string, unknown> = {}

  await run('push', 'origin', 'main:refs/heads/work')
  outcome.published = (await run('ls-remote', 'origin', 'refs/heads/work', 'refs/tags/*')).replace(/^\w+\s/gm, '')
  raw('config', 'remote.origin.pruneTags', 'true')
  await run('fetch', 'origin')
  outcome.tags = await run('tag')
  writeFileSync(join(origin, 'hooks', 'pre-receive'), '#!/bin/sh\necho "error: protected"; exit 1\n', { mode: 0o755 })
  const refusal = await git(path, ['push', 'origin', 'main:other'], { allow: [1] })
  outcome.refusal = refusal.stderr.split('\n')[0]?.trim()
  await run('clone', '--quiet', '.', join(folder, 'copy'))
  outcome.remote = await run('-C', join(folder, 'copy'), 'remote')

  outcome.branches = await run('branch')
  outcome.diff = (await run('diff', 'old', '--', 'long.txt')).split('\n')[0]
  outcome.submoduleDiff = (await run('diff', '--', 'lib')).split('\n').at(-1)
  const commit = (await git(path, ['hash-object', '-t', 'commit', '-w', '--stdin'], { input: signed })).stdout.trim()
  outcome.log = await run('log', '-1', '--format=%s', commit)

  await run('checkout', '-b', 'task', 'main')
  outcome.upstream = (await git(path, ['config', 'branch.task.merge'], { allow: [0, 1] })).stdout
  await run('commit', '--allow-empty', '--message=#12 Grün')
  outcome.commit = (await run('cat-file', 'commit', 'HEAD')).split('\n').slice(4)
  outcome.subject = await run('log', '-1', '--format=%s')
  writeFileSync(join(path, 'a.txt'), 'edited\n')
  outcome.dirtyMerge = await run('merge', '--no-edit', 'feature').catch(
    (error) => /overwritten/.exec(error.message)?.[0],
  )
  outcome.stashes = await run('stash', 'list')
  await run('checkout', '--', 'a.txt')
  await run('merge', '--no-edit', 'feature')
  outcome.merged = (await run('show', 'HEAD:moved.txt')).split('\n').at(-1)
  await run('rebase', '--onto', 'main', 'old', 'feature')
  outcome.otherBranch = raw('rev-parse', 'middle')
  outcome.submodule = inLibrary('rev-parse', 'HEAD')

  expect(outcome).toEqual({
    published: 'refs/heads/work',
    tags: 'v2',
    refusal: 'remote: error: protected',
    remote: 'origin',
    branches: 'feature\n* main\n  middle\n  old',
    diff: 'diff --git a/long.txt b/long.txt',
    submoduleDiff: `+Subproject commit ${moved}`,
    log: 'Change long.txt',
    upstream: '',
    commit: ['', '#12 Grün'],
    subject: '#12 Grün',
    dirtyMerge: 'overwritten',
    stashes: '',
    merged: 'end',
    otherBranch: middle,
    submodule: moved,
  })
})

it("leaves the user's own checks of a push in force, and adds nothing to them", async () => {
  const library = await createRepository()
  const repository = await createRepository()
  const { path, git: raw } = repository
  raw('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'lib')
  raw('commit', '--quiet', '--message=Add a submodule')
  addOrigin(repository)
  writeFileSync(join(path, 'lib', 'build-output'), '')
  writeFileSync(join(path, '.git', 'hooks', 'pre-push'), '#!/bin/sh\ngit diff --quiet\n', { mode: 0o755 })
  await git(path, ['push', 'origin', 'main:work'])

  raw('config', 'push.recurseSubmodules', 'check')
  raw('-C', 'lib', 'commit', '--quiet', '--allow-empty', '--message=Not published')
  raw('commit', '--quiet', '--all', '--message=Use it')
  await expect(git(path, ['push', 'origin', 'main:work'])).rejects.toThrow('submodule paths contain changes')
})
