import { findTab } from '@main/projects'
import { copiedPrOf, deliverCopy } from './deliver-copy'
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
  const branch = (await runGit(flow, ['branch', '--show-current'])).stdout.trim()
  const copied = copiedPrOf(flow, branch)
  if (copied) return !(await deliverCopy(flow, branch, copied)).isLocal

  // The origin of a project with local pull requests may have never seen this branch.
  const upstream = (await runGit(flow, ['config', `branch.${branch}.remote`], { allow: [0, 1] })).stdout.trim()
  const remote = ['', '.'].includes(upstream) ? undefined : upstream
  if (!remote && (await isLocalPr(flow))) return false
  if (!branch) throw new Error('Check out the branch of the pull request first')
  const { login } = await flow.providers.matchWorktreeRemotes(flow)
  // With `push.default` the user decides what a push without a branch does: it could publish all branches, or none.
  await push(flow, login, [remote ?? 'origin', `refs/heads/${branch}:refs/heads/${branch}`])
  return true
}

/** Also true for a pull request from before the host's account was connected. */
async function isLocalPr({ connection, providers, resolveWorkBase, tabId, worktreePath }: Flow): Promise<boolean> {
  if (!(await resolveWorkBase(worktreePath)).isRemote) return true
  const pr_number = findTab(connection, tabId)?.pr_number
  return providers.withWorktreeScm({ worktreePath, tabId, pr_number }, async (host) => host.providerName === 'local')
}
