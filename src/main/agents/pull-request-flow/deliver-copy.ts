import { assertBranchName } from '@main/core/git/branch-name'
import { fastForwardBranch } from '@main/integrations'
import { findTab } from '@main/projects'
import { isCopyForPr, reviewedPrOf } from '@shared/pull-requests'
import type { Flow } from './flow-step'
import { push } from './git-steps'

/** The pull request for whose review or revision the tab's branch was made. */
export function copiedPrOf({ connection, tabId }: Flow, branch: string): number | undefined {
  const own = findTab(connection, tabId)?.pr_number
  return own && isCopyForPr(branch, own) ? own : reviewedPrOf(branch)
}

/** Brings the commits of a copied branch to the branch of its pull request. */
export async function deliverCopy(
  flow: Flow,
  branch: string,
  prNumber: number,
): Promise<{ url: string; isLocal: boolean }> {
  const { worktreePath, providers } = flow
  const { head, url, isLocal } = await providers.withWorktreeScm({ ...flow, pr_number: prNumber }, async (host) => {
    const { headRefName, url } = await host.getPrDetails(prNumber)
    return { head: headRefName, url, isLocal: host.providerName === 'local' }
  })
  await assertBranchName(head)
  if (isLocal) await fastForwardBranch(worktreePath, head, branch)
  else {
    const { login } = await providers.matchWorktreeRemotes(flow)
    await push(flow, login, ['origin', `refs/heads/${branch}:refs/heads/${head}`])
  }
  return { url, isLocal }
}
