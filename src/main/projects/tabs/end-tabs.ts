import { listTabsOfProject, loadSubtabs } from '../records/tab-record'
import type { TabNeeds } from './tab-processes'

/** Ends every agent and terminal before the application quits. The tabs stay, so that their sessions can be resumed. */
export async function endAllTabs({ connection, processes }: TabNeeds): Promise<void> {
  await processes.endAll()
  connection.run('DELETE FROM repository_window_subtab WHERE is_run_config = 1')
}

/** Ends the agents and terminals of a project whose window is about to close. The tabs stay. */
export async function endTabsOfProject(needs: TabNeeds, projectId: string): Promise<void> {
  const { connection, processes, usage, launchedTabs } = needs
  await processes.endOfProject(projectId)
  for (const tab of listTabsOfProject(connection, projectId)) {
    usage.stopRecording(tab)
    launchedTabs.delete(tab.id)
  }
  connection.run(
    `DELETE FROM repository_window_subtab WHERE is_run_config = 1 AND repository_window_tab_id IN
       (SELECT id FROM repository_window_tab WHERE repository_window_id = ?)`,
    projectId,
  )
}

/** Ends the agent of a tab and the terminals of its sub-tabs. */
export async function endTab({ connection, processes }: TabNeeds, tabId: string): Promise<void> {
  const ids = [tabId, ...loadSubtabs(connection, tabId).map(({ id }) => id)]
  await Promise.all(ids.filter((id) => processes.has(id)).map((id) => processes.end(id)))
}
