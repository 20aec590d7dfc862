import { errorMessageOf } from '@shared/error-message'
import type { CreatedPullRequest, PrStepProgress } from '@shared/pull-requests'
import { type AgentTab, useGitStatusStore } from '@ui/project'
import { refreshQuietly } from '@ui/session/launch'
import { clearActiveSubtab, workingDirectoryOf } from '@ui/session/tabs'
import { useState } from 'react'

export type FlowRequest =
  { mode: 'create'; title: string; includeIssueKey: boolean } | { mode: 'update'; message: string }

interface FlowRun {
  request: FlowRequest
  progress: PrStepProgress[]
  outcome?: { kind: 'failed'; message: string } | { kind: 'done'; created?: CreatedPullRequest }
}

/** Runs the flow in the main process. It goes on when the dialog is closed, and its result still reaches the tab. */
export function usePrFlow(tab: AgentTab): [FlowRun | undefined, (request: FlowRequest) => void] {
  const [run, setRun] = useState<FlowRun>()

  async function start(request: FlowRequest) {
    clearActiveSubtab()
    setRun({ request, progress: [] })
    const stop = WindowBridge.pr.onStepProgress(tab.id, (record) =>
      setRun((before) => before && { ...before, progress: [...before.progress, record] }),
    )
    const outcome = await send(tab.id, request).then(
      (created) => ({ kind: 'done' as const, created }),
      (error) => ({ kind: 'failed' as const, message: errorMessageOf(error) }),
    )
    stop()
    setRun((before) => before && { ...before, outcome })
    // The status watcher reports a worktree that is gone.
    await useGitStatusStore
      .getState()
      .requestRefresh(workingDirectoryOf(tab))
      .catch(() => {})
  }

  return [run, start]
}

async function send(tabId: string, request: FlowRequest): Promise<CreatedPullRequest | undefined> {
  if (request.mode === 'update') {
    await WindowBridge.pr.beginUpdate(tabId, request.message)
    void refreshQuietly(tabId)
    return undefined
  }
  return WindowBridge.pr.beginCreate(tabId, request.title, request.includeIssueKey)
}
