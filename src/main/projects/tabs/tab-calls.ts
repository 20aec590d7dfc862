import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { inTransaction } from '@main/core/database/connection'
import { unstartedRunOf } from '@shared/launch-params'
import {
  CountAgentTabsResponseSchema,
  CreateTabResponseSchema,
  DeleteTabResponseSchema,
  ListTabRolesResponseSchema,
  ListTabsResponseSchema,
  RenameTabResponseSchema,
  ReorderTabsResponseSchema,
  RepositoryWindowService,
  SetActiveTabResponseSchema,
  UpdateActiveTabIdResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { shortName } from '@shared/tab-names'
import { findTab, listTabsOfProject, SELECT_TABS, type TabRow, tabRowToMessage } from '../records/tab-record'
import { ADMIN_ROLE_ID, REVIEWER_ROLE_ID, WORKER_ROLE_ID } from '../records/tab-roles'
import { createTabWorktrees } from '../worktrees/tab-worktrees'
import { deleteTabAndWorktree, deleteTabRow } from './delete-tab'
import { endTab } from './end-tabs'
import { createTabMaker } from './fill-pools'
import { placeInOrder } from './order'
import { reconcileWorktrees } from './reconcile-worktrees'
import { listSubtabs } from './subtab-calls'
import type { TabNeeds } from './tab-processes'

/** The calls about the tabs of a project as the user sees them; `registerSessionCalls` has those about their work. */
export function registerTabCalls(registry: ServiceRegistry, needs: TabNeeds): void {
  const { connection, usage, launchedTabs } = needs
  const { createTab, fillPools } = createTabMaker(needs, createTabWorktrees(needs))

  registerService(registry, RepositoryWindowService, {
    async listTabs({ repositoryWindowId }) {
      await needs.processes.settleRuns(repositoryWindowId)
      dropIdleAdminTabs(repositoryWindowId)
      // First, or a repository that was cloned anew would be left without agents.
      await reconcileWorktrees(connection, repositoryWindowId)
      const problem = await fillPools(repositoryWindowId)
      const sql = `${SELECT_TABS} WHERE tab.repository_window_id = ? ORDER BY tab.sort_order`
      const rows = connection.queryAll<TabRow>(sql, repositoryWindowId)
      return create(ListTabsResponseSchema, { tabs: rows.map(withSubtabs), problem })
    },

    async createTab(request) {
      const row = await createTab(request)
      // A listing that arrives before the launcher's next call, as after each hand-over, must not delete the new tab.
      if (row) launchedTabs.add(row.id)
      return create(CreateTabResponseSchema, { tab: row && tabRowToMessage(row) })
    },

    async reorderTabs({ repositoryWindowId, tabIds }) {
      const roles = new Set(tabIds.map((id) => findProjectTab(repositoryWindowId, id)?.role ?? ''))
      if (roles.size > 1) throw new Error('Cannot reorder tabs across different roles')
      placeInOrder(connection, 'repository_window_tab', tabIds, repositoryWindowId)
      return create(ReorderTabsResponseSchema)
    },

    async setActiveTab({ repositoryWindowId, tabId }) {
      launchedTabs.add(tabId)
      inTransaction(connection, () => {
        const sql = 'UPDATE repository_window_tab SET is_active = (id = ?) WHERE repository_window_id = ?'
        connection.run(sql, tabId, repositoryWindowId)
        connection.run('UPDATE repositories SET active_tab_id = ? WHERE id = ?', tabId, repositoryWindowId)
      })
      return create(SetActiveTabResponseSchema)
    },

    async renameTab({ repositoryWindowId, tabId, name: wanted }) {
      const name = shortName(wanted)
      if (!name) throw new Error('Tab name cannot be empty')
      const sql = 'SELECT 1 FROM repository_window_tab WHERE repository_window_id = ? AND name = ? AND id <> ?'
      if (connection.queryOne(sql, repositoryWindowId, name, tabId)) throw new Error(`"${name}" is already in use`)

      const tab = findProjectTab(repositoryWindowId, tabId)
      if (!tab) return create(RenameTabResponseSchema)
      inTransaction(connection, () => {
        connection.run('UPDATE repository_window_tab SET name = ? WHERE id = ?', name, tabId)
        usage.renameSession(tab, name)
      })
      return create(RenameTabResponseSchema, { tab: withSubtabs({ ...tab, name }) })
    },

    async deleteTab({ repositoryWindowId, tabId }) {
      if (findDeletableTab(repositoryWindowId, tabId)) await endTab(needs, tabId)
      // Other tabs may have been deleted while its agent was ending.
      const tab = findDeletableTab(repositoryWindowId, tabId)
      if (tab) {
        usage.stopRecording(tab)
        await deleteTabAndWorktree(needs, tab)
      }
      return create(DeleteTabResponseSchema)
    },

    async countAgentTabs({ repositoryWindowId, role }) {
      return create(CountAgentTabsResponseSchema, { count: countTabs(repositoryWindowId, role) })
    },

    async updateActiveTabId({ repositoryWindowId, tabId }) {
      if (!repositoryWindowId) throw new Error('repository_window_id is required')
      connection.run('UPDATE repositories SET active_tab_id = ? WHERE id = ?', tabId ?? null, repositoryWindowId)
      return create(UpdateActiveTabIdResponseSchema)
    },

    async listTabRoles() {
      const roles = connection.queryAll<{ name: string; displayName: string; description: string; sortOrder: number }>(
        `SELECT name, display_name AS displayName, description, sort_order AS sortOrder
         FROM repository_window_tab_role ORDER BY sort_order`,
      )
      return create(ListTabRolesResponseSchema, { roles })
    },
  })

  const withSubtabs = (row: TabRow) => ({ ...tabRowToMessage(row), subtabs: listSubtabs(connection, row.id) })

  function findProjectTab(projectId: string, tabId: string): TabRow | undefined {
    const row = findTab(connection, tabId)
    return row?.repository_window_id === projectId ? row : undefined
  }

  /** Fails for the last worker and the last reviewer. */
  function findDeletableTab(projectId: string, tabId: string) {
    const tab = findProjectTab(projectId, tabId)
    const roleId = tab?.repository_window_tab_role_id
    if (tab && (roleId === WORKER_ROLE_ID || roleId === REVIEWER_ROLE_ID) && countTabs(projectId, tab.role) <= 1) {
      throw new Error(`Cannot delete the last ${tab.role ?? 'protected'} tab`)
    }
    return tab
  }

  function countTabs(projectId: string, role: string | null): number {
    const sql = `${SELECT_TABS} WHERE tab.repository_window_id = ? AND tab.type = 'WORKTREE'`
    return connection.queryAll<TabRow>(sql, projectId).filter((row) => !role || row.role === role).length
  }

  /** Deletes command tabs that an earlier run left without a session or a task. */
  function dropIdleAdminTabs(projectId: string): void {
    for (const tab of listTabsOfProject(connection, projectId)) {
      const isAdmin = tab.repository_window_tab_role_id === ADMIN_ROLE_ID
      const isIdle = isAdmin && tab.session_id === null && !unstartedRunOf(tab.launch_params)
      if (isIdle && !launchedTabs.has(tab.id)) deleteTabRow(connection, tab)
    }
  }
}
