import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import { createTurns } from '@main/core/turns'
import { pickAgentNames } from '@shared/tab-names'
import { findProject } from '../records/repository-record'
import { REVIEWER_ROLE_ID, WORKER_ROLE_ID } from '../records/tab-roles'
import type { TabWorktrees } from '../worktrees/tab-worktrees'
import { createTab } from './create-tab'
import { listVacancies } from './vacancies'

const POOLS = [
  { role: 'worker', roleId: WORKER_ROLE_ID, size: 2 },
  { role: 'reviewer', roleId: REVIEWER_ROLE_ID, size: 1 },
] as const

/**
 * Creates a project's missing worker and reviewer tabs, also those that an interrupted hand-over left vacant. Calls are
 * queued per project: several views list the tabs at once, and each would create its own.
 */
export function createPoolFiller(connection: DatabaseConnection, worktrees: TabWorktrees) {
  const inTurn = createTurns()
  return (projectId: string): Promise<void> => inTurn(projectId, () => fillPools(connection, worktrees, projectId))
}

async function fillPools(connection: DatabaseConnection, worktrees: TabWorktrees, projectId: string): Promise<void> {
  const project = findProject(connection, projectId)
  const lost = project ? await worktrees.removeLeftovers(project) : []

  const vacancies = listVacancies(connection, projectId)
  const strategy = readSettings(connection).persistentTabNamingStrategy
  const missing = POOLS.flatMap(({ role, roleId, size }) => {
    const present = connection
      .queryAll<{ name: string }>(
        'SELECT name FROM repository_window_tab WHERE repository_window_id = ? AND repository_window_tab_role_id = ?',
        ...[projectId, roleId],
      )
      .map(({ name }) => name)
    const open = vacancies.filter((vacancy) => vacancy.role === role)
    const names = [...present, ...open.map(({ name }) => name)]
    const added = pickAgentNames(strategy || 'standard', role, size - names.length, names)
    return [...open.filter(({ isReserved }) => !isReserved), ...added.map((name) => ({ name, role }))]
  })
  for (const tab of [...lost, ...missing]) {
    await createTab(connection, worktrees, { ...tab, repositoryWindowId: projectId }).catch((error) =>
      logger.warn('repository', 'ensureMinimumAgentTabs', `Failed to create ${tab.role} tab: ${error.message}`),
    )
  }
}
