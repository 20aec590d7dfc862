import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { ShellWindow } from '@main/desktop/shell'
import { findTab } from '@main/projects'
import type { CreatedPullRequest } from '@shared/pull-requests'
import type { Agents } from '../agents'
import { type PrFlowCheckpoint, runCreateFlow } from './create-flow'
import type { Flow, FlowNeeds } from './flow-step'
import { runUpdateFlow } from './update-flow'

/** Answers the windows' requests to create and update a tab's pull request. */
export function registerPrFlowHandlers(
  endpoint: Pick<WindowEndpoint, 'handle' | 'push'>,
  { agents, ...needs }: FlowNeeds & { agents: Pick<Agents, 'worktreeOf'> },
) {
  const checkpoints = new Map<string, PrFlowCheckpoint>()
  const running = new Map<string, Promise<CreatedPullRequest>>()

  function flowOf(window: ShellWindow, tabId: string): Flow {
    // A tab without a worktree works in the project itself, where the flow would switch the user's branch.
    const ownWorktree = findTab(needs.connection, tabId)?.worktree_path
    if (!ownWorktree) throw new Error('No worktree path for tab')
    // A tab that was kept for its uncommitted changes has a worktree, but no session.
    const worktreePath = agents.worktreeOf(tabId) ?? ownWorktree
    const report: Flow['report'] = (progress) => endpoint.push(window, 'pr.onStepProgress', { tabId, ...progress })
    return { ...needs, tabId, worktreePath, report }
  }

  async function create(flow: Flow, title: string, includeIssueKey: boolean): Promise<CreatedPullRequest> {
    const checkpoint = checkpoints.get(flow.tabId) ?? {}
    checkpoints.set(flow.tabId, checkpoint)
    const created = await runCreateFlow(flow, { title, includeIssueKey }, checkpoint)
    checkpoints.delete(flow.tabId)
    return created
  }

  endpoint.handle('pr.beginCreate', (window, tabId, title, includeIssueKey) => {
    // A second flow beside the first would create a second issue.
    const result =
      running.get(tabId) ?? create(flowOf(window, tabId), title, includeIssueKey).finally(() => running.delete(tabId))
    running.set(tabId, result)
    return result
  })
  endpoint.handle('pr.beginUpdate', (window, tabId, message) => runUpdateFlow(flowOf(window, tabId), message))

  return { clearPrFlowCheckpoint: (tabId: string) => void checkpoints.delete(tabId) }
}
