/*
 * Asks the host for the pull request's head branch, then fast-forwards it inside the repository
 * when the pull request is local, or pushes to it on origin otherwise.
 */
import { assertBranchName } from '@main/core/git/branch-name'
import { fastForwardBranch } from '@main/integrations'
import type { Flow } from './flow-step'
import { push } from './git-steps'

/** Brings the commits of a branch to the branch of its pull request, which has another name. */
export async function deliverCopy(
  flow: Flow,
  branch: string,
  pr_number: number,
  is_local?: boolean,
): Promise<{ url: string; isLocal: boolean }> {
  const { worktreePath, providers } = flow
  const { head, url, isLocal } = await providers.withWorktreeScm({ ...flow, pr_number, is_local }, async (host) => {
    const { headRefName, url } = await host.getPrDetails(pr_number)
    return { head: headRefName, url, isLocal: host.providerName === 'local' }
  })
  // The name comes from the host, so it is checked before it becomes part of a git command.
  await assertBranchName(head)
  if (isLocal) await fastForwardBranch(worktreePath, head, branch)
  else {
    const { login } = await providers.matchWorktreeRemotes(flow)
    // No `+` precedes the refspec, so git rejects the push if the head has commits that `branch`
    // lacks.
    await push(flow, login, ['origin', `refs/heads/${branch}:refs/heads/${head}`])
  }
  return { url, isLocal }
}
