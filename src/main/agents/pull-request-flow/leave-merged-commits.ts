import { compareBranch, withGitAuth } from '@main/integrations'
import { findTab } from '@main/projects'
import { isMerged, isOwnPr } from '@shared/pull-requests'
import { fullRefOf, type WorkBase } from '@shared/work-base'
import type { Flow } from './flow-step'
import { runGit } from './run-git'

/**
 * After a squash merge, a tab's branch still has the merged commits, and its next pull request would show them again.
 * Moves what came after `merged`, the last of them, onto the base, which has to be fetched for that.
 */
export async function leaveMergedCommits(flow: Flow, base: WorkBase, merged: string): Promise<void> {
  if (base.isRemote) {
    const { login } = await flow.providers.matchWorktreeRemotes(flow)
    await withGitAuth(login, async (env) => {
      await runGit(flow, ['fetch', 'origin', `refs/heads/${base.branch}`], { env })
      // Somebody else may have pushed it, and its branch is mostly gone. Not every server hands out single commits.
      await runGit(flow, ['fetch', 'origin', merged], { env, allow: [0, 1, 128] })
    })
  }
  const target = fullRefOf(base)
  const isAncestor = async (commit: string, of: string) =>
    (await runGit(flow, ['merge-base', '--is-ancestor', commit, of], { allow: [0, 1] })).code === 0
  // Nothing is found for a commit that this repository has never seen.
  const last = (await runGit(flow, ['merge-base', merged, 'HEAD'], { allow: [0, 1, 128] })).stdout.trim()
  if (!last || (await isAncestor(last, target)) || (await isAncestor(target, 'HEAD'))) return

  try {
    await runGit(flow, ['rebase', '--autostash', '--onto', target, last])
  } catch (cause) {
    await runGit(flow, ['rebase', '--abort'], { allow: [0, 128] })
    const advice = `Merge ${base.ref} into this branch, resolve the conflicts and try again.`
    throw new Error(`The new changes conflict with what ${base.branch} has now. ${advice}`, { cause })
  }
}

/** The last commit of the tab's own pull request, once that is merged. */
export async function findMergedCommit(flow: Flow): Promise<string | undefined> {
  const { pr_number: number, pr_was_read } = findTab(flow.connection, flow.tabId) ?? {}
  if (!number) return undefined
  const place = { tab_id: flow.tabId, cwd: flow.worktreePath, pr_number: number }
  const details = await flow.providers
    .withSourceControl(place, (sourceControl) => sourceControl.getPrDetails(number))
    // The project's pull requests may have moved to another host since.
    .catch(() => undefined)
  if (!details || !isMerged(details) || !/^[\da-f]{7,}$/.test(details.headRefOid)) return undefined
  const { isOfPr } = await compareBranch(flow.worktreePath, details)
  return isOwnPr({ wasRead: pr_was_read === 1, isCheckedOut: isOfPr }) ? details.headRefOid : undefined
}
