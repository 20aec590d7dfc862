import { git } from '@main/core/git/git'

/**
 * How many of the user's own commits a push of `branch` would publish for the first time: those that the project's
 * directory, where the user works, has been at. An agent that works there too has made the latest one.
 */
export async function countPrivateCommits(worktree: string, branch: string): Promise<number> {
  const read = async (...args: string[]) =>
    (await git(worktree, args, { allow: [0, 128, 129] })).stdout.split('\n').filter(Boolean)
  const [ownFolder, sharedFolder] = await read('rev-parse', '--git-dir', '--git-common-dir')
  const tip = ownFolder === sharedFolder ? `refs/heads/${branch}^@` : `refs/heads/${branch}`
  const pushed = await read('rev-list', tip, '--not', '--remotes=origin', '--')
  if (pushed.length === 0) return 0
  // Unlike the branches, it also has the commits that the user has replaced since, perhaps to take a secret out.
  const ofUser = new Set(await read('reflog', 'show', '--format=%H', 'main-worktree/HEAD', '--'))
  return pushed.filter((commit) => ofUser.has(commit)).length
}
