import { logger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import { createTurns } from '@main/core/turns'
import { errorMessageOf } from '@shared/error-message'
import { pickAgentNames } from '@shared/tab-names'
import { findProject } from '../records/repository-record'
import type { NewTab, TabRow } from '../records/tab-record'
import { REVIEWER_ROLE_ID, WORKER_ROLE_ID } from '../records/tab-roles'
import type { TabWorktrees } from '../worktrees/tab-worktrees'
import { createTab } from './create-tab'
import type { TabNeeds } from './tab-processes'
import { listVacancies } from './vacancies'

const POOLS = [
  { role: 'worker', roleId: WORKER_ROLE_ID, size: 2 },
  { role: 'reviewer', roleId: REVIEWER_ROLE_ID, size: 1 },
] as const

/** A hook of the repository may run for minutes at each new worktree, or never end. The window opens all the same. */
const PATIENCE_MS = 30_000

type Needs = Pick<TabNeeds, 'connection' | 'broadcastIvraEvent'>

/** Creates tabs. Those that take too long are missing from the list at first, and are announced to the windows later. */
export function createTabMaker(needs: Needs, worktrees: TabWorktrees) {
  const inTurn = createTurns()
  const late = new Set<string>()
  /** The creation of tabs for new tasks, with the project of each. */
  const newTasks = new Map<Promise<unknown>, string>()

  function onCreated({ id, name, role, worktree_path, repository_window_id: projectId }: TabRow): void {
    if (!late.has(projectId)) return
    const pool = POOLS.find((one) => one.role === role)
    const created = { tabId: id, name, role: pool?.role, worktreePath: worktree_path ?? '', focus: false }
    needs.broadcastIvraEvent(id, 'ivra.v1.tabCreated', created, projectId)
  }

  return {
    async createTab(wanted: NewTab): Promise<TabRow | undefined> {
      const creation = createTab(needs.connection, worktrees, wanted)
      if (!wanted.launchParams) return creation
      const announced = creation.then((tab) => tab && onCreated(tab)).catch(() => {})
      newTasks.set(announced, wanted.repositoryWindowId)
      void announced.then(() => newTasks.delete(announced))
      return creation
    },

    /**
     * Creates a project's missing worker and reviewer tabs, also those that an interrupted hand-over left vacant. Calls
     * are queued per project: several views list the tabs at once, and each would create its own. The answer is the
     * reason why a tab could not be created, if there is one.
     */
    async fillPools(projectId: string): Promise<string | undefined> {
      if (late.has(projectId)) return undefined
      const filled = inTurn(projectId, () => fillPools(needs, worktrees, projectId, onCreated))
      // A page that was reloaded meanwhile has to learn of a new task's tab, or nobody would start the task.
      const tasks = [...newTasks].flatMap(([announced, id]) => (id === projectId ? [announced] : []))
      const all = Promise.all([filled, ...tasks])
      if (await settlesWithin(all, PATIENCE_MS)) return filled
      late.add(projectId)
      const forget = () => void late.delete(projectId)
      all.then(forget, forget)
      return undefined
    },
  }
}

async function settlesWithin(work: Promise<unknown>, milliseconds: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<boolean>((resolve) => {
    timer = setTimeout(resolve, milliseconds, false)
  })
  try {
    return await Promise.race([work.then(() => true), limit])
  } finally {
    clearTimeout(timer)
  }
}

async function fillPools(
  { connection }: Needs,
  worktrees: TabWorktrees,
  projectId: string,
  onCreated: (tab: TabRow) => void,
): Promise<string | undefined> {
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
  let problem: string | undefined
  for (const tab of [...lost, ...missing]) {
    try {
      const created = await createTab(connection, worktrees, { ...tab, repositoryWindowId: projectId })
      if (created) onCreated(created)
    } catch (error) {
      problem = errorMessageOf(error)
      logger.warn('repository', 'ensureMinimumAgentTabs', `Failed to create ${tab.role} tab: ${problem}`)
    }
  }
  return problem
}
