import { compareBranch } from '@main/integrations'
import { findTab } from '@main/projects'
import type { PrDetails, ShownPullRequest } from '@shared/pull-requests'
import { deliverCopy } from './deliver-copy'
import { type Flow, runStep, SKIPPED } from './flow-step'
import { commitStaged, push, stageAll } from './git-steps'
import { runGit } from './run-git'
import { syncSandbox } from './sandbox-step'

/** The tab's pull request, whose branch or a copy of it is checked out as `branch`. */
interface CheckedOut {
  branch: string
  pr: Pick<PrDetails, 'number' | 'headRefName' | 'isFork'>
  isLocal: boolean
}

/** Commits the work in a worktree and brings it to the branch of its pull request. */
export async function runUpdateFlow(
  flow: Flow,
  commitMessage: string,
  shown?: ShownPullRequest,
): Promise<{ pushed: boolean }> {
  // Only after this is the branch of the sandbox checked out here.
  await syncSandbox(flow, {})
  const checkedOut = await requireCheckedOut(flow, shown)
  await syncSandbox(flow, { commitMessage })
  await stageAll(flow)
  await runStep(flow, 'commit', async () => ((await commitStaged(flow, commitMessage)) ? undefined : SKIPPED))
  const skipped = await runStep(flow, 'push', async () => ((await deliver(flow, checkedOut)) ? undefined : SKIPPED))
  return { pushed: !skipped }
}

/** The tab's agent may have only read the pull request, or have gone on to its next piece of work. */
async function requireCheckedOut(flow: Flow, shown: ShownPullRequest | undefined): Promise<CheckedOut> {
  const { connection, providers, tabId, worktreePath } = flow
  const stored = findTab(connection, tabId)?.pr_number
  // A worker's tab is freed when its agent ends, while the window still shows the pull request.
  const pr_number = stored ?? shown?.number
  if (!pr_number) throw new Error('This tab has no pull request yet. Create one')
  const place = { worktreePath, tabId, pr_number, is_local: !stored && shown?.url === '' }
  const { isLocal, storedBranch } = await providers.withWorktreeScm(place, async (host, pullRequests) => ({
    isLocal: host.providerName === 'local',
    storedBranch: pullRequests.findStoredBranch(pr_number),
  }))
  const pr: CheckedOut['pr'] = await providers
    .withWorktreeScm(place, (host) => host.getPrDetails(pr_number))
    .catch((error) => {
      // A push can succeed while the host's API is down or the token has expired.
      if (!storedBranch) throw error
      return { number: pr_number, headRefName: storedBranch }
    })
  const { headRefName } = pr
  const { branch, isOfPr } = await compareBranch(worktreePath, pr)
  if (isOfPr) return { branch, pr, isLocal }
  if (!branch) throw new Error(`No branch is checked out. Ask the agent to check out "${headRefName}", and try again`)
  throw new Error(
    `The changes are on the branch "${branch}", but pull request #${pr_number} is for "${headRefName}". Create a new one for them, or ask the agent to move them to "${headRefName}"`,
  )
}

/** False when nothing had to be pushed, because the pull request is local. */
async function deliver(flow: Flow, { branch, pr, isLocal }: CheckedOut): Promise<boolean> {
  if (branch !== pr.headRefName) return !(await deliverCopy(flow, branch, pr.number, isLocal)).isLocal

  // The origin of a project with local pull requests may have never seen this branch.
  const upstream = (await runGit(flow, ['config', `branch.${branch}.remote`], { allow: [0, 1] })).stdout.trim()
  const remote = ['', '.'].includes(upstream) ? undefined : upstream
  if (!remote && (isLocal || !(await flow.resolveWorkBase(flow.worktreePath)).isRemote)) return false
  const { login } = await flow.providers.matchWorktreeRemotes(flow)
  // With `push.default` the user decides what a push without a branch does: it could publish all branches, or none.
  await push(flow, login, [remote ?? 'origin', `refs/heads/${branch}:refs/heads/${branch}`])
  return true
}
