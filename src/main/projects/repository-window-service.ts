import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { createListRepositories } from './list-repositories'

interface RepositoryWindowNeeds {
  connection: DatabaseConnection
}

/** The calls about projects, their tabs and terminals; each file adds its own. */
export function registerRepositoryWindowService(
  registry: ServiceRegistry,
  { connection }: RepositoryWindowNeeds,
): void {
  registerService(registry, RepositoryWindowService, {
    listRepositories: createListRepositories(connection),
  })
}
