import { isGitEligibleTab, useTabs } from './tabs-store'

/**
 * Tells the main process which worktrees to watch: the project directory, those in which an agent is working, and that
 * of the open tab when its changes are shown or its agent has ended, perhaps right after the last change.
 */
export function followWatchedWorktrees(): () => void {
  let lastKey = ''
  const push = () => {
    const { projectId, directoryPath, tabs, activeTabId } = useTabs.getState()
    if (!projectId || !directoryPath) return
    const working = tabs.filter(
      (tab) =>
        tab.worktreePath &&
        isGitEligibleTab(tab.id) &&
        ((tab.session && !tab.isCompleted) || (tab.id === activeTabId && (tab.prViewShown || tab.isCompleted))),
    )
    const paths = [...new Set([directoryPath, ...working.map(({ worktreePath }) => worktreePath)])]
    const key = JSON.stringify(paths.toSorted())
    if (key !== lastKey) WindowBridge.git.pushWorktreePaths(projectId, paths)
    lastKey = key
  }
  push()
  return useTabs.subscribe(push)
}
