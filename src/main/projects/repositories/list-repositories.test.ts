import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import {
  ListRepositoriesRequestSchema,
  RepositoryWindowService,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { createRepository } from '../../../../test/builders/repository'
import { withoutAgents } from '../../../../test/builders/tab-processes'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerRepositoryWindowService } from '../repository-window-service'

async function listRepositories(connection: DatabaseConnection) {
  const registry = new ServiceRegistry()
  registerRepositoryWindowService(registry, withoutAgents(connection))
  const calls = callsOf(registry, RepositoryWindowService)
  return (await calls.listRepositories(create(ListRepositoriesRequestSchema))).repositories
}

const INSERT = 'INSERT INTO repositories (id, name, directory_path, created_at, last_opened_at) VALUES (?, ?, ?, ?, ?)'

it('lists the projects opened last first, with times that say their zone', async () => {
  const connection = await openTestDatabase()
  const add = (id: string, createdAt: string, openedAt: string | null) =>
    connection.run(INSERT, id, id, `/none/${id}`, createdAt, openedAt)
  add('never-2', '2025-03-02 09:30:00', null)
  add('last week', '2025-03-01T09:30:00+02:00', '2025-03-05 08:00:00')
  add('never-1', '2025-03-01T09:30:00.000Z', null)
  add('yesterday', '2025-03-03 09:30:00', '2025-03-11 08:00:00')

  const listed = await listRepositories(connection)
  expect(listed.map(({ id, createdAt, lastOpenedAt }) => [id, createdAt, lastOpenedAt])).toEqual([
    ['yesterday', '2025-03-03T09:30:00Z', '2025-03-11T08:00:00Z'],
    ['last week', '2025-03-01T09:30:00+02:00', '2025-03-05T08:00:00Z'],
    ['never-1', '2025-03-01T09:30:00.000Z', ''],
    ['never-2', '2025-03-02T09:30:00Z', ''],
  ])
  expect(listed[0]).toMatchObject({ windowWidth: 0, continuousWork: true, sidebarWidth: 270, pollIntervalSeconds: 60 })
  expect(listed[0]?.windowX).toBeUndefined()
})

it('tells what it finds in the directory of a project', async () => {
  const connection = await openTestDatabase()
  const repository = await createRepository({ 'src/a.txt': '', '.ivra/workflows.json': '{}' })
  repository.git('worktree', 'add', '--quiet', 'linked')
  rmSync(join(repository.path, 'linked', '.ivra', 'workflows.json'))
  const plain = temporaryFolder()
  mkdirSync(join(plain, '.havrindel'))
  mkdirSync(join(plain, '.ivra'))
  writeFileSync(join(plain, '.ivra', 'workflows.json'), '{}')
  const broken = await createRepository()
  writeFileSync(join(broken.path, '.git', 'HEAD'), 'nonsense')

  const directories = {
    repository: repository.path,
    linked: join(repository.path, 'linked'),
    inside: join(repository.path, 'src'),
    plain,
    broken: broken.path,
    gone: '/none',
  }
  for (const [name, path] of Object.entries(directories)) connection.run(INSERT, name, name, path, name, null)

  const listed = await listRepositories(connection)
  const flags = listed.map((project) => [
    project.name,
    project.directoryExists,
    project.isGitRepository,
    project.hasHavrindelDirectory,
    project.hasIvraDirectory,
    project.isReadyToWork,
  ])
  expect(Object.fromEntries(flags.map(([name, ...rest]) => [name, rest.map(Number).join('')]))).toEqual({
    repository: '11011',
    linked: '11010',
    inside: '11000',
    plain: '10110',
    broken: '10000',
    gone: '00000',
  })
})
