import { type Flow, runStep, SKIPPED } from './flow-step'

/**
 * Brings the tab's commits from its sandbox into the host worktree, and commits the rest first when it gets a message.
 * Reports nothing for a project without a sandbox. True when there was something to bring over.
 */
export async function syncSandbox(
  flow: Flow,
  commit: { commitMessage?: string; branchName?: string },
): Promise<boolean> {
  const { tabId, worktreePath, sandboxes } = flow
  if (!sandboxes.usesSandbox(tabId)) return false
  const skipped = await runStep(flow, 'syncSandbox', async () =>
    (await sandboxes.syncFromSandbox({ tabId, worktreePath, ...commit })) === 'done' ? undefined : SKIPPED,
  )
  return !skipped
}
