import { git } from '@main/core/git/git'
import type { PrDetails } from '@shared/pull-requests'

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
