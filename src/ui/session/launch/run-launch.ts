import { findTab, isLaunching, patchTab, setLaunching, useTabs } from '../tabs'

const running = new Map<string, AbortController>()

/**
 * Begins a run of the tab's agent with the steps that start its session, unless the tab is gone, has a session or is launching already. The signal
 * fires when the user stops or closes the tab meanwhile. The tab counts as launching until the steps have returned,
 * so that no issue is dispatched into a worktree that they are still changing.
 */
export async function runLaunch(
  tabId: string,
  steps: (signal: AbortSignal) => Promise<unknown>,
  runId: string = crypto.randomUUID(),
): Promise<void> {
  const tab = findTab(tabId)
  if (!tab || tab.session || isLaunching(tabId)) return
  const launch = new AbortController()
  running.set(tabId, launch)
  patchTab(tabId, { runId, launchedAt: Date.now() })
  setLaunching(tabId, true)
  const stopWatching = useTabs.subscribe(() => findTab(tabId) || launch.abort())
  try {
    await steps(launch.signal)
  } catch (error) {
    if (!launch.signal.aborted) throw error
  } finally {
    stopWatching()
    running.delete(tabId)
    setLaunching(tabId, false)
  }
}

export function cancelLaunch(tabId: string): void {
  running.get(tabId)?.abort()
}
