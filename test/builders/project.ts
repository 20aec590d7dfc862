import { ServiceRegistry } from '@main/core/calls/service-registry'
import { registerRepositoryWindowService } from '@main/projects'
import type { Ingestions } from '@main/usage'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { plainCallsOf } from './calls'
import { openTestDatabase } from './database'
import { createRepository } from './repository'
import { withoutAgents } from './tab-processes'
import { temporaryFolder } from './temporary-folder'

type ProjectNeeds = Partial<Parameters<typeof registerRepositoryWindowService>[1]> & { ingestions?: Ingestions }

/** A project with its own database, whose agents' worktrees lie in a folder of their own. */
export async function createProject({ ingestions, ...needs }: ProjectNeeds = {}) {
  const [repository, connection] = await Promise.all([createRepository(), openTestDatabase()])
  const worktreeFolder = temporaryFolder()
  connection.run(
    "INSERT INTO settings (id, worktree_directory, persistent_tab_naming_strategy) VALUES ('s', ?, 'standard')",
    worktreeFolder,
  )
  const registry = new ServiceRegistry()
  const service = registerRepositoryWindowService(registry, { ...withoutAgents(connection, ingestions), ...needs })
  const calls = plainCallsOf(registry, RepositoryWindowService)
  const added = await calls.createRepository({ directoryPath: repository.path, vcsUsername: 'Jane Doe' })
  const id = added.repository?.id ?? ''
  return {
    id,
    repository,
    connection,
    worktreeFolder,
    registry,
    service,
    calls,
    listTabs: async () => (await calls.listTabs({ repositoryWindowId: id })).tabs,
    /** Fails when there is no tab. */
    async createTab(name: string, role: string) {
      const { tab } = await calls.createTab({ repositoryWindowId: id, name, role })
      if (!tab) throw new Error(`No tab ${name}`)
      return tab
    },
  }
}
