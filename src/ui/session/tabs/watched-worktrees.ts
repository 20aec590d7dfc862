import { isGitEligibleTab, useTabs } from './tabs-store'

/** Tells the main process which worktrees to watch: the project directory and those in which an agent is working. */
export function followWatchedWorktrees(): () => void {
  let lastKey = ''
  const push = () => {
    const { projectId, directoryPath, tabs } = useTabs.getState()
    if (!projectId || !directoryPath) return
    const working = tabs.filter(
      (tab) => tab.worktreePath && tab.session && !tab.isCompleted && isGitEligibleTab(tab.id),
    )
    const paths = [...new Set([directoryPath, ...working.map(({ worktreePath }) => worktreePath)])]
    const key = JSON.stringify(paths.toSorted())
    if (key !== lastKey) WindowBridge.git.pushWorktreePaths(projectId, paths)
    lastKey = key
  }
  push()
  return useTabs.subscribe(push)
}
