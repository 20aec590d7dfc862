import { git } from '@main/core/git/git'
import { findPrivateCommits } from '@shared/private-commits'

/**
 * How many of the user's own commits a push of `branch` would publish for the first time. An agent that works in the
 * project's directory, too, has made the latest one.
 */
export async function countPrivateCommits(worktree: string, branch: string): Promise<number> {
  const askGit = async (...args: string[]) => (await git(worktree, args, { allow: [0, 128, 129] })).stdout.trim()
  const [ownFolder, sharedFolder] = (await askGit('rev-parse', '--git-dir', '--git-common-dir')).split('\n')
  const tip = ownFolder === sharedFolder ? `refs/heads/${branch}^@` : `refs/heads/${branch}`
  return (await findPrivateCommits(askGit, [tip])).length
}
