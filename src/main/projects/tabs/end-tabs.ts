import type { DatabaseConnection } from '@main/core/database/connection'
import { findTab, listTabsOfProject, loadSubtabs } from '../records/tab-record'
import { ADMIN_ROLE_ID } from '../records/tab-roles'
import { deleteTabAndWorktree } from './delete-tab'
import { stopRecording } from './session-usage'
import type { TabNeeds, TabResources } from './tab-resources'

/**
 * Ends every agent and terminal before the application quits. The tabs stay, with what is needed to take their sessions
 * up again.
 */
export async function endAllTabs(connection: DatabaseConnection, resources: TabResources): Promise<void> {
  await resources.claudeSessions?.disposeAll()
  resources.terminals?.disposeAll()
  for (const sessions of resources.otherSessions ?? []) await sessions.disposeAll()
  connection.run('DELETE FROM repository_window_subtab WHERE is_run_config = 1')
}

/** Ends the agents and terminals of a project whose window is about to close. The tabs stay. */
export async function endTabsOfProject(
  { connection, resources, launchedTabs }: TabNeeds,
  projectId: string,
  pageId: number,
): Promise<void> {
  const tabs = listTabsOfProject(connection, projectId)
  await resources.claudeSessions?.disposeForWindow(tabs.map(({ id }) => id))

  const { terminals } = resources
  for (const id of terminals?.getActiveTabIdsForPage(pageId) ?? []) terminals?.kill(id)
  for (const sessions of resources.otherSessions ?? []) {
    for (const { id } of tabs) if (sessions.has(id)) sessions.silentKill(id)
  }
  for (const tab of tabs) {
    stopRecording(resources, tab)
    launchedTabs.delete(tab.id)
  }
  connection.run(
    `DELETE FROM repository_window_subtab WHERE is_run_config = 1 AND repository_window_tab_id IN
       (SELECT id FROM repository_window_tab WHERE repository_window_id = ?)`,
    projectId,
  )
}

/** Ends what runs on a command tab, and deletes it. Other tabs are left alone. */
export async function endAdminTab(
  connection: DatabaseConnection,
  { claudeSessions, otherSessions, terminals }: TabResources,
  tabId: string,
): Promise<void> {
  const tab = findTab(connection, tabId)
  if (tab?.repository_window_tab_role_id !== ADMIN_ROLE_ID) return
  for (const { id } of loadSubtabs(connection, tabId)) if (terminals?.has(id)) terminals.kill(id)
  if (claudeSessions?.has(tabId)) await claudeSessions.gracefulCloseSession(tabId)
  if (terminals?.has(tabId)) terminals.kill(tabId)
  for (const sessions of otherSessions ?? []) if (sessions.has(tabId)) sessions.kill(tabId)
  await deleteTabAndWorktree(connection, tab)
}
