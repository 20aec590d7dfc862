import { unstartedRunOf } from '@shared/launch-params'
import type { AgentTab } from '@ui/project'
import { findTab, isLaunching, isPersistentTab } from '../tabs'
import { showFailedStart } from './failed-start'
import { relaunchCommand } from './launch-command'
import { launchSession } from './launch-session'

/** Begins the run anew that was asked of the tab's agent, from its start-up strategy on. */
export async function relaunch(tabId: string): Promise<void> {
  const tab = findTab(tabId)
  if (!tab) return
  if (!isPersistentTab(tab)) return relaunchCommand(tab)
  await launchSession(tabId, Number(tab.dispatchedIssueNumber) || undefined, tab.dispatchedIssueTitle)
}

/** Starts the tasks that the end of the page or the program has cut off, and shows again which ones have failed. */
export function relaunchCommands(tabs: AgentTab[]): void {
  for (const { id, role, session, launchParams } of tabs) {
    const run = unstartedRunOf(launchParams)
    if (!run || role !== 'admin' || session || isLaunching(id)) continue
    if (run.state === 'asked') void relaunch(id)
    else showFailedStart(id, run)
  }
}
