import { git } from '@main/core/git/git'
import { isCopyForPr, type PrDetails } from '@shared/pull-requests'

/** Compares what a worktree has checked out with the last commit of a pull request. */
export async function compareWorktree(worktree: string, head: string): Promise<PrDetails['worktree']> {
  if (!/^[\da-f]{7,}$/.test(head)) return undefined
  const { stdout: checkedOut } = await git(worktree, ['rev-parse', 'HEAD'])
  // Bitbucket shortens its commit ids.
  if (checkedOut.startsWith(head)) return 'same'
  // It fails for a commit that has not been fetched.
  const { code } = await git(worktree, ['merge-base', '--is-ancestor', head, 'HEAD'], { allow: [0, 1, 128] })
  return code === 0 ? 'ahead' : 'behind'
}

type Head = Pick<PrDetails, 'number' | 'headRefName' | 'isFork'>

/**
 * Finds the branch that a worktree has checked out, if any, and whether its commits belong to a pull request: only to the
 * one whose branch it is, or a copy of it.
 */
export async function compareBranch(worktree: string, pr: Head): Promise<{ branch: string; isOfPr: boolean }> {
  const branch = (await git(worktree, ['branch', '--show-current'])).stdout.trim()
  return { branch, isOfPr: branch !== '' && (await isBranchOf(worktree, branch, pr)) }
}

async function isBranchOf(worktree: string, branch: string, { number, headRefName, isFork }: Head): Promise<boolean> {
  if (isFork) {
    // A branch of ours can have the same name. `gh pr checkout` stores the fork's address.
    const { stdout } = await git(worktree, ['config', `branch.${branch}.remote`], { allow: [0, 1] })
    return branch === headRefName && !['', '.', 'origin'].includes(stdout.trim())
  }
  if (branch === headRefName || isCopyForPr(branch, number)) return true
  // An upstream of another name says nothing: git also sets it for new work that starts at that branch.
  const readLog = ['reflog', 'show', '--format=%gs', `refs/heads/${branch}`, '--']
  // A new branch may have no commit yet.
  const { stdout } = await git(worktree, readLog, { allow: [0, 128] })
  return stdout.includes(`Branch: renamed refs/heads/${headRefName} to `)
}
