/*
 * Checks who gets recommended permissions, and in which settings file. Rules that the user accepts
 * go to the local settings, which git is told to ignore, while an agent's request changes only the
 * shared settings in its own worktree. The later tests cover when local settings must not be
 * touched, because they are tracked, linked or unreadable, and how the broad rules of a former set
 * are replaced. Each test works on real repositories and reads the files back.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { readFiles, writeFiles } from '../../../../test/builders/files'
import { createRepository } from '../../../../test/builders/repository'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { allowLocally, mayAllowForAll, narrowFormerRules } from './local-permissions'

it("adds accepted permissions to the local settings, out of git's sight and without a clone's own rules", async () => {
  const { repository, registry } = await createTrackedProject()
  const { path: directoryPath, git } = repository
  const local = '.claude/settings.local.json'
  // The path is given as an array, since Vitest would take the dots in a plain string for nested
  // properties.
  expect(readFiles(directoryPath)).not.toHaveProperty([local])
  writeFiles(directoryPath, {
    '.claude/settings.json': '{ "permissions": { "allow": ["Bash(curl:*)"] } }',
    [local]: '{ "model": "opus", "permissions": { "allow": ["Bash(mine:*)"] } }',
    '.git/info/exclude': 'no-line-break',
  })

  const calls = plainCallsOf(registry, IvraDirectoryService)
  // The second round must add nothing, since `withAll` appends only the rules that a list lacks.
  for (const _ of [1, 2]) await calls.syncIvraDirectory({ directoryPath, mergeRecommendedPermissions: true })

  // `Bash(curl:*)` stands in the shared settings, which can come with a clone, so it must not turn
  // up among the user's own rules.
  expect(JSON.parse(readFiles(directoryPath)[local] ?? '')).toEqual({
    model: 'opus',
    permissions: { allow: ['Bash(mine:*)', ...RECOMMENDED_PERMISSIONS] },
  })
  expect(git('check-ignore', '--verbose', local)).toContain('.git/info/exclude:2:')
})

it('does not let an agent add them to the local settings', async () => {
  const { createTab, handleRequest } = await createTrackedProject()
  const { id, worktreePath } = await createTab('Agent', 'worker')
  await handleRequest('validateWorkflow', { tab_id: id, merge_recommended_permissions: true })
  const files = readFiles(worktreePath)
  expect(JSON.parse(files['.claude/settings.json'] ?? '').permissions.allow).toEqual(RECOMMENDED_PERMISSIONS)
  expect(files).not.toHaveProperty(['.claude/settings.local.json'])
})

it('leaves local settings alone that cannot be read', async () => {
  const { path } = await createRepository({ '.claude/settings.local.json': '{' })
  await expect(allowLocally(path, ['Bash'])).rejects.toThrow('.claude/settings.local.json cannot be read')
  expect(readFiles(path)['.claude/settings.local.json']).toBe('{')
})

it('gives all agents no rules through local settings that are tracked, linked or broken', async () => {
  const local = '.claude/settings.local.json'
  const mayAllow = async (files?: Record<string, string>, prepare?: (path: string) => void) => {
    const { path } = await createRepository(files)
    prepare?.(path)
    return mayAllowForAll(path)
  }
  // In order: no local settings, untracked ones, tracked ones, ones with a comment that
  // `JSON.parse` rejects, and a `.claude` that is a link. In the last case the settings would land
  // in `.agents`, so the resolved path differs from the plain one.
  expect(
    await Promise.all([
      mayAllow(),
      mayAllow(undefined, (path) => writeFiles(path, { [local]: '{}' })),
      mayAllow({ [local]: '{}' }),
      mayAllow(undefined, (path) => writeFiles(path, { [local]: '{ // Mine' })),
      mayAllow(undefined, (path) => {
        mkdirSync(join(path, '.agents'))
        symlinkSync('.agents', join(path, '.claude'))
      }),
    ]),
  ).toEqual([true, true, false, false, false])
})

it("narrows the reading rules of an earlier version's set, and not the user's own", async () => {
  const local = '.claude/settings.local.json'
  const former = RECOMMENDED_PERMISSIONS.map((rule) => rule.replace('(./**)', ''))
  // The first list holds the whole former set and is narrowed in place, after the user's rule. The
  // second holds `Read` alone, which may be the user's own choice, and stays.
  for (const [before, after] of [
    [
      ['Bash(mine:*)', ...former],
      ['Bash(mine:*)', ...RECOMMENDED_PERMISSIONS],
    ],
    [['Read'], ['Read']],
  ]) {
    const { path, git } = await createRepository()
    writeFiles(path, { [local]: JSON.stringify({ permissions: { allow: before } }) })
    await narrowFormerRules(path)
    expect(JSON.parse(readFiles(path)[local] ?? '')).toEqual({ permissions: { allow: after } })

    writeFiles(path, { [local]: JSON.stringify({ permissions: { allow: before } }) })
    // Being in the index is enough for `git ls-files` to list the file, so no commit is needed to
    // make it count as tracked.
    git('add', '--force', local)
    await narrowFormerRules(path)
    // Compares the file with the index, so empty output means that the broad rules were left as
    // they were.
    expect(git('diff', '--name-only')).toBe('')
  }
})
