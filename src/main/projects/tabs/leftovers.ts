import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { removeAbandonedMergeWorktrees } from '@main/integrations'
import { listWorktrees } from '../git/worktrees'
import type { RepositoryRow } from '../records/repository-record'
import { unstageInterruptedSetup } from '../workflow/setup-commit'
import { removeWorktreesOfDeletedTabs } from './delete-tab'

/** Clears what a killed run left in a project, as far as it holds no work. Failures are only logged. */
export async function clearLeftoversOfEarlierRun(
  connection: DatabaseConnection,
  project: RepositoryRow,
): Promise<void> {
  const directory = project.directory_path
  const steps = [
    () => removeWorktreesOfDeletedTabs(connection, project),
    async () => {
      const worktrees = (await listWorktrees(directory)).map(({ path }) => path)
      await removeAbandonedMergeWorktrees(directory, worktrees)
    },
    () => unstageInterruptedSetup(directory),
  ]
  for (const step of steps) {
    await step().catch((error) => logger.warn('git', 'leftovers', `Could not tidy up ${directory}`, `${error}`))
  }
}
