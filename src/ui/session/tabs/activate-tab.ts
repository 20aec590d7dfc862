import { tabCalls } from './tab-records'
import { useTabs } from './tabs-store'
import { setActiveView } from './view-store'

/** Shows the tab, and stores it as the one that the window opens with next time. */
export function activateTab(tabId: string): void {
  const { projectId, activeTabId } = useTabs.getState()
  setActiveView(tabId)
  if (activeTabId !== tabId) tabCalls.setActiveTab({ repositoryWindowId: projectId, tabId }).catch(() => {})
}
