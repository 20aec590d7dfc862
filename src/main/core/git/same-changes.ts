import { git } from './git'

/**
 * Whether `base` has the change of every commit that only `commit` has, as after a rebase or a squash merge. False when
 * there is no such commit, and when git cannot tell. Commits that are in `since` too are left out.
 */
export async function hasSameChanges(
  repository: string,
  base: string,
  commit: string,
  since: string[] = [],
): Promise<boolean> {
  const { stdout } = await git(repository, ['cherry', base, commit, ...since], { allow: [0, 128] })
  if (!/^(- \w+\n)+$/.test(stdout)) return false
  // `git cherry` skips merge commits. This lists what somebody has written in them, such as the solution of a conflict.
  const own = ['log', '--merges', '--cc', '--no-ext-diff', '--no-textconv', '--format=']
  return (await git(repository, [...own, commit, '--not', base, ...since, '--'])).stdout === ''
}
