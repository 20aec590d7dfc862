/*
 * Checks what the app takes for a project's workflow when the file is incomplete, absent or in
 * conflict. Reading fills in missing parts in memory only, and falls back on the last workflow
 * known for the directory, which the lookups of tracker, default branch and tab use as well.
 * `syncWorktree` is held to a finer line: it leaves the project's own directory as it is, gives a
 * worktree without a workflow the known one, and does not complete one that is there.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { readFiles, writeFiles } from '../../../../test/builders/files'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { forgetKnownWorkflow } from '../records/known-workflow'
import { readDefaultBranch, resolveTrackerDefaults, resolveWorkflowConfig } from '../records/load-workflow'
import { syncWorktree } from './sync-directory'

const FILE = '.ivra/workflows.json'

/** A project whose set-up is committed on `main`, and a branch `older` without it. */
async function createSetUpProject() {
  const project = await createTrackedProject()
  const { path: directory, git } = project.repository
  // Has to come before the commit below, or the branch would contain the set-up too.
  git('branch', 'older')
  // `commands` and `tracker` are taken out to be rebuilt. Only `work` remains of the commands, so
  // another one that shows up later, such as `run_config`, was filled in by the code under test.
  const { commands, tracker, ...workflow } = JSON.parse(readFileSync(join(directory, FILE), 'utf8'))
  const text = JSON.stringify({
    $schema: './mine.json',
    ...workflow,
    tracker: { ...tracker, provider: 'github' },
    git: { defaultBranch: 'develop' },
    commands: { work: commands.work },
  })
  writeFiles(directory, { [FILE]: text })
  git('add', '.')
  git('commit', '--quiet', '--message', 'Set up')
  const calls = plainCallsOf(project.registry, IvraDirectoryService)
  return { ...project, directory, git, text, read: () => calls.readIvraDirectory({ directoryPath: directory }) }
}

it('completes a workflow in memory, and changes no file', async () => {
  const { directory, git, read, connection, createTab } = await createSetUpProject()
  const { id } = await createTab('Ada', 'worker')
  rmSync(join(directory, '.claude'), { recursive: true })
  // Taken after `.claude` is gone, so a read that restored the folder would show. `--ignored`
  // makes new files count even where git ignores them.
  const before = git('status', '--porcelain', '--ignored')

  const answer = await read()

  expect(answer).toMatchObject({ errors: [], isWorkflowMissing: false, workflow: { commands: { run_config: {} } } })
  expect(resolveWorkflowConfig(connection, id)?.commands).toHaveProperty('connect_tracker')
  expect(git('status', '--porcelain', '--ignored')).toBe(before)
})

it.each([
  { name: 'a branch without it is checked out', text: undefined, errors: [] },
  { name: 'it has merge conflicts', text: '<<<<<<< HEAD\n{}', errors: [expect.stringMatching(/^Failed to parse/)] },
])('goes on with the last known workflow while $name', async ({ text, errors }) => {
  const { directory, git, read, registry, createTab } = await createSetUpProject()
  const { worktreePath } = await createTab('Ada', 'worker')
  // Reads the file once while it is intact, so that the values written by hand, `github` and
  // `develop`, are known before the file goes.
  await read()
  if (text === undefined) git('switch', '--quiet', 'older')
  else writeFiles(directory, { [FILE]: text })
  const before = readFiles(directory)

  const { workflow, ...answer } = await read()

  // An absent file is reported by the flag and without an error, one with conflicts by an error
  // and without the flag. Both still come with a workflow.
  expect(answer).toMatchObject({ errors, isWorkflowMissing: text === undefined })
  expect(workflow).toMatchObject({ tracker: { provider: 'github' }, git: { defaultBranch: 'develop' } })
  expect(await resolveTrackerDefaults(directory)).toMatchObject({ provider: 'github' })
  expect(readDefaultBranch(directory)).toBe('develop')
  const { repositories } = await plainCallsOf(registry, RepositoryWindowService).listRepositories({})
  expect(repositories).toMatchObject([{ hasIvraDirectory: true, isReadyToWork: true }])
  await syncWorktree(directory, 'resources')
  // `before` was taken after the damage, so the sync must neither bring the absent file back nor
  // write over the user's conflict.
  expect(readFiles(directory)).toEqual(before)

  // An agent's worktree may start from such a branch too.
  rmSync(join(worktreePath, '.ivra'), { recursive: true, force: true })
  // Unlike in the project's own directory, the sync does write the known workflow here, so the
  // agent has one to work with.
  await syncWorktree(worktreePath, 'resources')
  expect(JSON.parse(readFiles(worktreePath)[FILE] ?? '')).toMatchObject({ tracker: { provider: 'github' } })
})

it("does not complete the workflow file in an agent's worktree, where it would become part of the agent's work", async () => {
  const { git, text, createTab } = await createSetUpProject()
  const { worktreePath } = await createTab('Ada', 'worker')
  // Detached, because git refuses to check out `main` in a second worktree while the project has
  // it checked out. The worktree now holds the incomplete file as committed.
  git('-C', worktreePath, 'checkout', '--quiet', '--detach', 'main')
  await syncWorktree(worktreePath, 'resources')
  expect(readFiles(worktreePath)[FILE]).toBe(text)
})

it('knows the workflow from the set-up on, and takes a project without one for a new one', async () => {
  const { directory, read } = await createSetUpProject()
  rmSync(join(directory, '.ivra'), { recursive: true })
  expect(await read()).toMatchObject({ isWorkflowMissing: true })
  // The folder looks the same before and after this call. Only the remembered workflow makes the
  // difference between a file that is missing and a project that never had one.
  forgetKnownWorkflow(directory)

  const { workflow, ...answer } = await read()
  expect(workflow).toBeUndefined()
  expect(answer).toMatchObject({ errors: [], isWorkflowMissing: false })
  expect(await resolveTrackerDefaults(directory)).toBeUndefined()
})
