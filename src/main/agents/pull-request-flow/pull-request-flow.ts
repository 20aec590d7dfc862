import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { findTab } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { CreatedPullRequest, PrFlowRequest, PrFlowRun } from '@shared/pull-requests'
import type { Agents } from '../agents'
import { associatePullRequest, type PrFlowCheckpoint, runCreateFlow } from './create-flow'
import type { Flow, FlowNeeds } from './flow-step'
import { refuseDuringRebase } from './git-steps'
import { runUpdateFlow } from './update-flow'

interface PrFlowNeeds extends FlowNeeds {
  agents: Pick<Agents, 'worktreeOf'>
  /** Tells the user of a failure while the project's window is not in use. */
  notifyFailure(tabId: string, title: string, subject: string): void
}

/** Answers the windows' requests to create and update a tab's pull request. */
export function registerPrFlowHandlers(
  endpoint: Pick<WindowEndpoint, 'handle' | 'on' | 'push' | 'broadcast' | 'onSubscribed'>,
  { agents, notifyFailure, ...needs }: PrFlowNeeds,
) {
  const checkpoints = new Map<string, PrFlowCheckpoint>()
  const running = new Map<string, Promise<CreatedPullRequest>>()
  /** The latest run of each tab. Hooks can take minutes, in which the page may be reloaded or closed. */
  const runs = new Map<string, PrFlowRun>()

  async function run<T extends CreatedPullRequest | { pushed: boolean }>(
    tabId: string,
    request: PrFlowRequest,
    work: (flow: Flow) => Promise<T>,
  ) {
    const projectId = findTab(needs.connection, tabId)?.repository_window_id ?? ''
    const latest: PrFlowRun = { tabId, projectId, request, progress: [] }
    runs.set(tabId, latest)
    endpoint.broadcast('pr.onFlow', latest)
    try {
      const flow = flowOf(latest)
      await refuseDuringRebase(flow)
      const result = await work(flow)
      latest.outcome = { kind: 'done', created: 'prNumber' in result ? result : undefined }
      return result
    } catch (error) {
      latest.outcome = { kind: 'failed', message: errorMessageOf(error) }
      // Not the error: a hook that looks for secrets prints those that it finds.
      if (request.mode === 'create') notifyFailure(tabId, 'Create PR failed', request.title)
      else notifyFailure(tabId, 'Update PR failed', request.message)
      throw error
    } finally {
      endpoint.broadcast('pr.onFlow', latest)
    }
  }

  function flowOf({ tabId, progress }: PrFlowRun): Flow {
    // A tab without a worktree works in the project itself, where the flow would switch the user's branch.
    const ownWorktree = findTab(needs.connection, tabId)?.worktree_path
    if (!ownWorktree) throw new Error('No worktree path for tab')
    // A tab that was kept for its uncommitted changes has a worktree, but no session.
    const worktreePath = agents.worktreeOf(tabId) ?? ownWorktree
    const report: Flow['report'] = (step) => {
      progress.push({ tabId, ...step })
      endpoint.broadcast('pr.onStepProgress', { tabId, ...step })
    }
    return { ...needs, tabId, worktreePath, report }
  }

  async function create(flow: Flow, title: string, includeIssueKey: boolean): Promise<CreatedPullRequest> {
    const checkpoint = checkpoints.get(flow.tabId) ?? {}
    checkpoints.set(flow.tabId, checkpoint)
    const created = await runCreateFlow(flow, { title, includeIssueKey }, checkpoint)
    checkpoints.delete(flow.tabId)
    return created
  }

  endpoint.handle('pr.beginCreate', (_window, tabId, title, includeIssueKey) => {
    // A second flow beside the first would create a second issue.
    const result =
      running.get(tabId) ??
      run(tabId, { mode: 'create', title, includeIssueKey }, (flow) => create(flow, title, includeIssueKey)).finally(
        () => running.delete(tabId),
      )
    running.set(tabId, result)
    return result
  })
  endpoint.handle('pr.beginUpdate', (_window, tabId, message, shown) =>
    run(tabId, { mode: 'update', message }, (flow) => runUpdateFlow(flow, message, shown)),
  )
  endpoint.on('pr.associatePr', (_window, tabId, number, url) => associatePullRequest(needs, tabId, number, url))
  endpoint.onSubscribed('pr.onFlow', (window) => {
    for (const latest of runs.values()) endpoint.push(window, 'pr.onFlow', latest)
  })
  endpoint.on('pr.forgetFlow', (_window, tabId) => {
    if (runs.get(tabId)?.outcome) runs.delete(tabId)
  })

  return { clearPrFlowCheckpoint: (tabId: string) => void checkpoints.delete(tabId) }
}
