/*
 * Exercises the directory service through its registered calls, as a client would, with a test
 * database and real temporary folders. The cases cover the seeding of the local tracker, the
 * detection of workflow folders, and the answers given when something is missing.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import {
  CommitSetupChangesRequestSchema,
  DetectDirectoryModeRequestSchema,
  DirectoryMode,
  GetEpicBuildPromptRequestSchema,
  IvraDirectoryService,
  SyncIvraDirectoryRequestSchema,
} from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { connectProviders } from '../../../../test/builders/providers'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerIvraDirectoryService } from './ivra-directory-service'

/**
 * Each test gets its own registry, database and resources folder, so nothing carries over between
 * them.
 */
async function createService() {
  const [registry, connection, resourcesPath] = [new ServiceRegistry(), await openTestDatabase(), temporaryFolder()]
  const seeded: unknown[] = []
  registerIvraDirectoryService(registry, {
    ...connectProviders(registry, connection),
    resourcesPath,
    connection,
    // Records a seeding call as one flat row, the project id followed by name and state pairs. The
    // status ids are dropped.
    seedLocalTracker: (project, statuses) =>
      seeded.push([project, ...statuses.map(({ name, state }) => [name, state])]),
  })
  return { connection, resourcesPath, seeded, calls: callsOf(registry, IvraDirectoryService) }
}

it("gives a project's local tracker the statuses of its workflow", async () => {
  const { connection, calls, seeded } = await createService()
  const { path, git } = await createRepository()
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('p', 'shop', ?)", path)
  // The worktree lies inside .git, where it does not show up as an untracked folder of the
  // repository.
  git('worktree', 'add', '--quiet', '.git/tree')

  // The worktree comes first on purpose: both syncs must succeed, yet only the one for the
  // project's own directory may seed.
  for (const directoryPath of [join(path, '.git', 'tree'), path]) {
    const answer = await calls.syncIvraDirectory(create(SyncIvraDirectoryRequestSchema, { directoryPath }))
    expect(answer).toMatchObject({ valid: true, directoryMode: DirectoryMode.IVRA_ONLY, workflow: { version: '2' } })
  }
  // A single row proves that the worktree seeded nothing. It also fixes the order of the board and
  // that only the last status is closed.
  expect(seeded).toEqual([
    ['p', ['To Do', 'OPEN'], ['In Progress', 'OPEN'], ['AI Review', 'OPEN'], ['In Review', 'OPEN'], ['Done', 'CLOSED']],
  ])
})

it('tells which workflow folders a directory has', async () => {
  const { calls } = await createService()
  const directoryPath = temporaryFolder()
  const mode = async () =>
    (await calls.detectDirectoryMode(create(DetectDirectoryModeRequestSchema, { directoryPath }))).mode
  // The mode is read after each change to the same folder, so the four results follow the folder
  // from empty, through one and both, to the other one alone.
  const modes = [await mode()]
  mkdirSync(join(directoryPath, '.havrindel'))
  modes.push(await mode())
  mkdirSync(join(directoryPath, '.ivra'))
  modes.push(await mode())
  rmSync(join(directoryPath, '.havrindel'), { recursive: true })
  modes.push(await mode())
  expect(modes).toEqual([DirectoryMode.NONE, DirectoryMode.HAVRINDEL_ONLY, DirectoryMode.BOTH, DirectoryMode.IVRA_ONLY])
})

it('answers with what went wrong', async () => {
  const { calls, resourcesPath } = await createService()
  // An empty folder has nothing to commit, and the call must resolve with an error text rather
  // than reject.
  const directoryPath = temporaryFolder()
  expect(await calls.commitSetupChanges(create(CommitSetupChangesRequestSchema, { directoryPath }))).toMatchObject({
    success: false,
    error: 'No setup files found to commit',
  })

  const epicPrompt = async () => (await calls.getEpicBuildPrompt(create(GetEpicBuildPromptRequestSchema))).content
  // Only the end is matched, as the message begins with the path of a random temporary folder.
  expect(await epicPrompt()).toMatch(/build-epic\.md not found$/)
  // The same service finds the file once it exists, so the earlier miss must not be remembered.
  writeFiles(resourcesPath, { 'ivra/commands/build-epic.md': 'Split it.' })
  expect(await epicPrompt()).toBe('Split it.')
})
