import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import {
  CreateRepositoryResponseSchema,
  DeleteRepositoryResponseSchema,
  GetFocusedWindowRouteResponseSchema,
  GetOpenWindowsResponseSchema,
  InitializeGitRepositoryResponseSchema,
  ListRepositoriesResponseSchema,
  RepositoryWindowService,
  ResolveVcsUsernameResponseSchema,
  SetFocusedWindowRouteResponseSchema,
  UpdateRepositoryResponseSchema,
  UpdateWindowStateResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { findAppState, setAppState } from '../records/app-state'
import { findProject, type RepositoryRow, repositoryRowToMessage } from '../records/repository-record'
import { deleteOrphanedDrafts } from '../tabs/drafts'
import { createRepository } from './create-repository'
import { initializeRepository } from './initialize-repository'
import { type ReconcileSandbox, updateRepository } from './update-repository'
import { validateDirectory } from './validate-directory'
import { readAccountUsername, readGitUserName } from './vcs-username'

interface Needs {
  connection: DatabaseConnection
  reconcileSandbox: ReconcileSandbox
}

/** The calls about projects and their windows. */
export function registerRepositoryCalls(registry: ServiceRegistry, { connection, reconcileSandbox }: Needs): void {
  registerService(registry, RepositoryWindowService, {
    async listRepositories() {
      const rows = connection.queryAll<RepositoryRow>(
        'SELECT * FROM repositories ORDER BY last_opened_at IS NULL, last_opened_at DESC, created_at',
      )
      return create(ListRepositoriesResponseSchema, { repositories: await recordsOf(rows) })
    },

    createRepository: async (request) =>
      create(CreateRepositoryResponseSchema, {
        repository: await recordOf(await createRepository(connection, request)),
      }),

    updateRepository: async (request) =>
      create(UpdateRepositoryResponseSchema, {
        repository: await recordOf(updateRepository(connection, request, reconcileSandbox)),
      }),

    async deleteRepository({ id }) {
      connection.run('DELETE FROM repositories WHERE id = ?', id)
      deleteOrphanedDrafts(connection)
      return create(DeleteRepositoryResponseSchema)
    },

    async updateWindowState({ id, isOpen, width, height, x, y }) {
      connection.run(
        `UPDATE repositories SET is_open = ?, window_width = ?, window_height = ?, window_x = ?, window_y = ?,
           last_opened_at = iif(?, datetime('now'), last_opened_at)
         WHERE id = ?`,
        ...[Number(isOpen), width, height, x, y, Number(isOpen), id],
      )
      return create(UpdateWindowStateResponseSchema, { repository: await recordOf(findProject(connection, id)) })
    },

    async getOpenWindows() {
      const rows = connection.queryAll<RepositoryRow>(
        'SELECT * FROM repositories WHERE is_open = 1 ORDER BY created_at',
      )
      const message = rows.length === 0 ? 'No open rows returned' : `${rows.length} open rows`
      logger.debug('repository', 'getOpenWindows', message)
      return create(GetOpenWindowsResponseSchema, { repositories: await recordsOf(rows) })
    },

    async getFocusedWindowRoute() {
      return create(GetFocusedWindowRouteResponseSchema, { route: findAppState(connection, 'focused_window_route') })
    },

    async setFocusedWindowRoute({ route }) {
      setAppState(connection, 'focused_window_route', route)
      return create(SetFocusedWindowRouteResponseSchema)
    },

    async validateGitDirectory({ directoryPath }) {
      const answer = await validateDirectory(directoryPath)
      if (answer.gitUserName) await completeUsername(directoryPath)
      return answer
    },

    async resolveVcsUsername({ directoryPath }) {
      const username = (await readAccountUsername(registry)) || (await readGitUserName(directoryPath))
      return create(ResolveVcsUsernameResponseSchema, { username })
    },

    initializeGitRepository: ({ directoryPath }) =>
      initializeRepository(directoryPath).then(
        () => create(InitializeGitRepositoryResponseSchema, { success: true }),
        (error) => create(InitializeGitRepositoryResponseSchema, { error: error.message }),
      ),
  })

  /** A project may have been added before the user connected an account. */
  async function completeUsername(directory: string): Promise<void> {
    const unnamed = "directory_path = ? AND coalesce(vcs_username, '') = ''"
    if (!connection.queryOne(`SELECT 1 FROM repositories WHERE ${unnamed}`, directory)) return
    const username = await readAccountUsername(registry)
    if (username) connection.run(`UPDATE repositories SET vcs_username = ? WHERE ${unnamed}`, username, directory)
  }
}

const recordsOf = (rows: RepositoryRow[]) => Promise.all(rows.map(repositoryRowToMessage))
const recordOf = async (row: RepositoryRow | undefined) => row && repositoryRowToMessage(row)
