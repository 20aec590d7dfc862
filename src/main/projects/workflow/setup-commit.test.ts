import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { addOrigin, createRepository, type TestRepository } from '../../../../test/builders/repository'
import { commitSetupChanges } from './setup-commit'

const noLogin = () => undefined

const SETUP = {
  '.ivra/workflows.json': '{}',
  '.claude/settings.json': '{}',
  '.claude/settings.local.json': '{ "token": "secret" }',
  '.mcp.json': '{}',
}

it('commits the setup and pushes it, without what else the user has staged', async () => {
  const origin = await createRepository()
  origin.git('checkout', '--quiet', '--detach')
  const { path, git } = await createRepository()
  git('remote', 'add', 'origin', origin.path)
  git('push', '--quiet', '--force', 'origin', 'main')
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  git('add', 'half-done.ts', '.claude/settings.local.json')

  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: true, pushed: true })

  const committed = ['.claude/settings.json', '.ivra/workflows.json', '.mcp.json'].join('\n')
  expect(origin.git('show', '--name-only', '--format=', 'main')).toBe(committed)
  expect(git('diff', '--cached', '--name-only')).toBe('.claude/settings.local.json\nhalf-done.ts')
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('The setup files have no changes to commit')
})

it('publishes nothing that the user has kept back', async () => {
  const repository = await createRepository({ '.mcp.json': '{ "mcpServers": { "shop": {} } }' })
  const { path, git, commit } = repository
  addOrigin(repository)
  const published = git('rev-parse', 'origin/main')
  await commit('main', { 'half-done.ts': 'const' })
  writeFiles(path, {
    ...SETUP,
    '.claude/agents/mine.md': 'Mine',
    '.claude/settings.json': '{ "env": { "TOKEN": "secret" }, "permissions": {} }',
    '.mcp.json': '{ "mcpServers": { "shop": {}, "havrindel": {} } }',
  })

  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: true, pushed: false })
  expect(git('show', '--name-only', '--format=')).toBe('.ivra/workflows.json\n.mcp.json')
  expect(git('ls-remote', 'origin', 'main')).toContain(published)
})

it.each([
  { ignored: '.claude/settings.local.json', committed: ['.claude/settings.json', '.ivra/workflows.json', '.mcp.json'] },
  { ignored: '.claude\n.mcp.json', committed: ['.ivra/workflows.json'] },
])('commits $committed when the repository ignores $ignored', async ({ ignored, committed }) => {
  const { path, git } = await createRepository({ '.gitignore': ignored })
  writeFiles(path, SETUP)

  expect(await commitSetupChanges(path, noLogin)).toEqual({ hasOrigin: false, pushed: false })
  expect(git('show', '--name-only', '--format=').split('\n')).toEqual(committed)
})

it("commits its own files beside one of the user's that cannot be read", async () => {
  const { path, git } = await createRepository()
  writeFiles(path, { ...SETUP, '.mcp.json': '{ // mine\n}' })
  await commitSetupChanges(path, noLogin)
  expect(git('show', '--name-only', '--format=')).toBe('.claude/settings.json\n.ivra/workflows.json')
})

it.each([
  {
    obstacle: 'a hook that refuses it',
    prepare: ({ path }: TestRepository) =>
      writeFileSync(join(path, '.git', 'hooks', 'pre-commit'), '#!/bin/sh\necho No >&2\nexit 1\n', { mode: 0o755 }),
    message: 'No',
  },
  {
    obstacle: 'a sparse checkout',
    prepare: ({ git }: TestRepository) => git('sparse-checkout', 'set', '--cone', 'src'),
    message: 'sparse-checkout',
  },
  {
    obstacle: 'no branch',
    prepare: ({ git }: TestRepository) => git('checkout', '--quiet', '--detach'),
    message: 'No branch is checked out',
  },
])('changes nothing when $obstacle prevents the commit', async ({ prepare, message }) => {
  const repository = await createRepository()
  const { path, git } = repository
  prepare(repository)
  writeFiles(path, { ...SETUP, 'half-done.ts': 'const' })
  git('add', 'half-done.ts')
  const before = git('rev-parse', 'HEAD')

  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow(message)
  expect(git('diff', '--cached', '--name-only')).toBe('half-done.ts')
  expect(git('rev-parse', 'HEAD')).toBe(before)
})

it('leaves what is staged alone when all setup files hold changes of the user', async () => {
  const { path, git } = await createRepository()
  writeFiles(path, { '.mcp.json': '{ "mcpServers": { "shop": {} } }', 'half-done.ts': 'const' })
  git('add', 'half-done.ts')
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('The setup files have no changes to commit')
  expect(git('diff', '--cached', '--name-only')).toBe('half-done.ts')
})

it('commits where git refuses files whose line ends it would change', async () => {
  const { path, git } = await createRepository()
  git('config', 'core.autocrlf', 'true')
  git('config', 'core.safecrlf', 'true')
  writeFiles(path, { '.ivra/scripts/shim.mjs': 'import()\n' })
  await commitSetupChanges(path, noLogin)
  expect(git('show', '--name-only', '--format=')).toBe('.ivra/scripts/shim.mjs')
})

it('says why there is nothing to commit', async () => {
  const { path } = await createRepository({ '.gitignore': '.ivra' })
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('No setup files found to commit')
  writeFiles(path, { '.ivra/workflows.json': '{}' })
  await expect(commitSetupChanges(path, noLogin)).rejects.toThrow('The repository ignores all setup files')
})
