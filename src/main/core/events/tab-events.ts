import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { ShellWindow } from '@main/desktop/shell'
import type { IvraEventBodies, IvraEventType } from '@shared/tab-event-bodies'
import type { IvraEvent } from '@shared/tab-events'

export interface WindowsOfProjects {
  getAllWindows(): ShellWindow[]
  /** From a window's page to the project it shows. Only project windows are in it. */
  webContentsToWindowId: ReadonlyMap<number, string>
  /** The project of a tab, as far as it is known. */
  queryWindowIdForTab(tabId: string): string | undefined
}

/** The present run of each tab's agent, until the agent is told to end. Messages of other runs are late, and dropped. */
export type PresentRuns = ReadonlyMap<string, string>

interface BroadcastDeps extends WindowsOfProjects {
  endpoint: Pick<WindowEndpoint, 'push'>
  presentRuns: PresentRuns
}

/**
 * `projectId` names the project an event belongs to when no tab does: issue numbers mean something in their own
 * project only. `runId` is needed for what a run says after it was told to end.
 */
export type BroadcastIvraEvent = <Type extends IvraEventType>(
  tabId: string,
  type: Type,
  body: IvraEventBodies[Type],
  projectId?: string,
  runId?: string,
) => void

export function createBroadcastIvraEvent(deps: BroadcastDeps): BroadcastIvraEvent {
  return (tabId, type, body, projectId, runId = deps.presentRuns.get(tabId)) => {
    const event: IvraEvent = { tabId, runId, type, body }
    for (const window of resolveTargetWindows(deps, tabId, projectId)) deps.endpoint.push(window, 'onIvraEvent', event)
  }
}

/**
 * The windows of the tab's project. Without a tab, or while its project has no window, every window, except those that
 * show another project than `projectId`.
 */
export function resolveTargetWindows(deps: WindowsOfProjects, tabId: string, projectId?: string): ShellWindow[] {
  const projectShownBy = (window: ShellWindow) => deps.webContentsToWindowId.get(window.id)
  const windows = deps
    .getAllWindows()
    .filter((window) => !window.destroyed && (!projectId || (projectShownBy(window) ?? projectId) === projectId))

  const projectOfTab = tabId ? deps.queryWindowIdForTab(tabId) : undefined
  if (!projectOfTab) return windows
  const ofProject = windows.filter((window) => projectShownBy(window) === projectOfTab)
  return ofProject.length > 0 ? ofProject : windows
}
