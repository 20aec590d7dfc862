import { type Flow, runStep, SKIPPED } from './flow-step'

/**
 * Commits the tab's work in its sandbox and brings it into the host worktree. Reports nothing for a project without a
 * sandbox. True when there was something to bring over.
 */
export async function syncSandbox(
  flow: Flow,
  commit: { commitMessage: string; branchName?: string },
): Promise<boolean> {
  const { tabId, worktreePath, sandboxes } = flow
  if (!sandboxes.usesSandbox(tabId)) return false
  const skipped = await runStep(flow, 'syncSandbox', async () =>
    (await sandboxes.syncFromSandbox({ tabId, worktreePath, ...commit })) === 'done' ? undefined : SKIPPED,
  )
  return !skipped
}
