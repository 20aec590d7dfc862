import { assertBranchName } from '@main/core/git/branch-name'
import { fastForwardBranch } from '@main/integrations'
import { type Flow, runStep, SKIPPED } from './flow-step'
import { commitStaged, push, stageAll } from './git-steps'
import { runGit } from './run-git'
import { syncSandbox } from './sandbox-step'

/** Commits the work in a worktree and brings it to the branch of its pull request. */
export async function runUpdateFlow(flow: Flow, commitMessage: string): Promise<{ pushed: boolean }> {
  await syncSandbox(flow, { commitMessage })
  await stageAll(flow)
  await runStep(flow, 'commit', async () => ((await commitStaged(flow, commitMessage)) ? undefined : SKIPPED))
  const skipped = await runStep(flow, 'push', async () => ((await deliver(flow)) ? undefined : SKIPPED))
  return { pushed: !skipped }
}

/** False when nothing had to be pushed, because the pull request is local. */
async function deliver(flow: Flow): Promise<boolean> {
  const { worktreePath, providers } = flow
  const { isRemote } = await flow.resolveWorkBase(worktreePath)
  const { login } = await providers.matchWorktreeRemotes(flow)
  const branch = (await runGit(flow, ['branch', '--show-current'])).stdout.trim()

  // A review works on a branch of this name while another worktree has the pull request's own branch.
  const reviewed = /^review-pr-(\d+)$/.exec(branch)?.[1]
  if (reviewed) {
    const { headRefName: head } = await providers.withWorktreeScm({ ...flow, pr_number: reviewed }, (sourceControl) =>
      sourceControl.getPrDetails(Number(reviewed)),
    )
    await assertBranchName(head)
    if (isRemote) await push(flow, login, ['origin', `refs/heads/${branch}:refs/heads/${head}`])
    else await fastForwardBranch(worktreePath, head, branch)
    return isRemote
  }

  // A project with local pull requests may have an origin that has never seen this branch.
  const upstream = await runGit(flow, ['config', `branch.${branch}.remote`], { allow: [0, 1] })
  if (!isRemote && ['', '.'].includes(upstream.stdout.trim())) return false
  await push(flow, login, [])
  return true
}
