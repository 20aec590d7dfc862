/*
 * Runs the calls that read and write a project's files while links stand in the place of those
 * files, and checks that what the links point to neither changes nor shows up in an answer. The
 * first test swaps paths for links, commits them so that a tab's worktree can hold them too, and
 * compares the outside folder and git's local configuration before and after the calls. The second
 * covers the opposite case: a link whose target is inside the project is read and written through.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { readFiles, writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { saveTemplateChanges } from './template-changes'

/** Every file that Ivra reads or writes in a project. */
const FILES = [
  '.mcp.json',
  '.claude/settings.json',
  '.claude/settings.local.json',
  '.claude/hooks/ivra/needs-attention.mjs',
  '.claude/hooks/ivra/permission-request.mjs',
  '.ivra/workflows.json',
  '.ivra/custom-workflows.json',
  '.ivra/scripts/mcp-bridge-shim.mjs',
  '.ivra/commands/custom/work.md',
  '.ivra/custom/templates/work-plan.md',
  '.ivra/guardrails/style.yml',
]
const FOLDERS = [
  '.claude/hooks',
  '.ivra/commands',
  '.ivra/custom/templates',
  '.ivra/guardrails',
  '.ivra/research',
  '.ivra/scripts',
]
/**
 * Parses as a workflow and as settings alike, so a reader that followed a link would carry the
 * word into its result instead of failing on the syntax.
 */
const SECRET = JSON.stringify({ project: { name: 'SECRET' }, tracker: { provider: 'local', label: 'SECRET' } })

type Target = (outside: string, path: string, project: string) => string
const mirrored: Target = (outside, path) => join(outside, path)

it.each<{ name: string; links: string[]; target: Target }>([
  { name: 'the top folders', links: ['.ivra', '.claude', '.mcp.json'], target: mirrored },
  { name: 'the inner folders', links: FOLDERS, target: mirrored },
  { name: 'every file', links: FILES, target: mirrored },
  { name: 'every file, to a file that does not exist', links: FILES, target: (outside) => join(outside, 'new') },
  { name: 'every file, to a device', links: FILES, target: () => '/dev/zero' },
  {
    name: "every file, to git's configuration",
    links: FILES,
    target: (_o, _p, project) => join(project, '.git/config'),
  },
])(
  'a project with links at $name changes and reveals nothing outside, and reports each link',
  async ({ links, target }) => {
    const project = await createTrackedProject()
    const { path: directoryPath, git } = project.repository
    const outside = temporaryFolder()
    // No entry of `FILES` lies in `.ivra/research`, so the extra file `a` creates that folder
    // outside. Otherwise the link to it would lead nowhere.
    writeFiles(outside, Object.fromEntries([...FILES, '.ivra/research/a'].map((file) => [file, SECRET])))
    git('config', 'ivra.token', 'SECRET')
    for (const link of links) {
      const path = join(directoryPath, link)
      rmSync(path, { recursive: true, force: true })
      mkdirSync(dirname(path), { recursive: true })
      symlinkSync(target(outside, link, directoryPath), path)
    }
    // Not part of `links`, so the last check expects no report about it. Anything written through
    // it would change the outside `.mcp.json`, which `state` shows.
    symlinkSync(join(outside, '.mcp.json'), join(directoryPath, '.mcp.json.ivra-new'))
    // `--force` adds links that an ignore rule covers. Git stores a link as its target, so a
    // worktree of this commit gets the links themselves.
    git('add', '--all', '--force')
    git('commit', '--quiet', '--message', 'Links')
    const tab = await project.createTab('Worker', 'worker')
    const state = () => ({ outside: readFiles(outside), config: git('config', '--local', '--list') })
    // Taken after the tab exists, so that changes made by the preparation do not count as changes
    // by the calls.
    const before = state()

    const calls = plainCallsOf(project.registry, IvraDirectoryService)
    const synced = await calls.syncIvraDirectory({ directoryPath, mergeRecommendedPermissions: true })
    const tracker = await project.openTracker({ provider: 'local', repository_window_id: project.id })
    // The elements are awaited one after the other, in the project first and then in the worktree.
    // The tracker call may fail here, and `String` turns its error into text that is searched for
    // the word as well.
    const answers = [
      synced,
      await calls.commitSetupChanges({ directoryPath }),
      await calls.syncIvraDirectory({ directoryPath: tab.worktreePath }),
      await calls.getIvraCommandPrompt({ directoryPath, commandName: 'work', tabId: tab.id }),
      await calls.getIvraCommandPrompt({ directoryPath: tab.worktreePath, commandName: 'work', tabId: tab.id }),
      await saveTemplateChanges(
        { directoryPath, repositoryWindowId: project.id },
        [{ file: 'work-plan.md', content: 'New' }],
        project,
      ),
      await tracker
        .createIssue('Draw', '')
        .then(({ number }) => tracker.uploadIssueAttachment(number, 'bmV3', 'a', 'image/png'))
        .catch(String),
    ]

    expect(state()).toEqual(before)
    expect(JSON.stringify(answers)).not.toContain('SECRET')
    expect(synced.errors).toEqual(synced.fileErrors)
    // Each error starts with the path it is about, such as `.mcp.json`. `links` is copied because
    // `sort` works in place and several cases share `FILES`.
    expect(synced.errors.map((error) => error.split(' ')[0]).sort()).toEqual([...links].sort())
  },
)

it('follows a link that stays inside the project', async () => {
  const { repository, registry } = await createTrackedProject()
  writeFiles(repository.path, { 'config/mcp.json': '{ "mine": 1 }' })
  rmSync(join(repository.path, '.mcp.json'))
  symlinkSync('config/mcp.json', join(repository.path, '.mcp.json'))

  const synced = await plainCallsOf(registry, IvraDirectoryService).syncIvraDirectory({
    directoryPath: repository.path,
  })
  expect(synced.errors).toEqual([])
  // Reads the target, not the link: the user's entry `mine` is still there, and the server was
  // added next to it.
  expect(JSON.parse(readFiles(repository.path)['config/mcp.json'] ?? '')).toMatchObject({
    mine: 1,
    mcpServers: { havrindel: {} },
  })
})
