import { create } from '@bufbuild/protobuf'
import type { DatabaseConnection } from '@main/core/database/connection'
import { ListRepositoriesResponseSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type RepositoryRow, repositoryRowToMessage } from './records/repository-record'

/** Lists all projects, the one opened last first. */
export function createListRepositories(connection: DatabaseConnection) {
  return async () => {
    const rows = connection.queryAll<RepositoryRow>(
      'SELECT * FROM repositories ORDER BY last_opened_at IS NULL, last_opened_at DESC, created_at',
    )
    return create(ListRepositoriesResponseSchema, {
      repositories: await Promise.all(rows.map(repositoryRowToMessage)),
    })
  }
}
