import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import type { WorkBase } from '@shared/work-base'

/** Finds the branch of an epic, on the remote or else here. `issue` is its key or number. */
export async function findEpicBranch(
  issue: string | number,
  directory: string,
  { isRemote }: WorkBase,
): Promise<{ branch: string | null }> {
  // Offline, the last fetched state is used.
  if (isRemote) await gitWithRetry(directory, ['fetch', 'origin', '--quiet']).catch(() => {})

  // --format omits the "*" and "+" marks of checked-out branches.
  const remote = ['branch', '--remotes', '--format=%(refname:lstrip=3)', '--list', `origin/epic/*-${issue}-*`]
  const local = ['branch', '--format=%(refname:lstrip=2)', '--list', `epic/*-${issue}-*`]
  for (const listing of isRemote ? [remote, local] : [local]) {
    const { stdout } = await gitWithRetry(directory, listing)
    const [branch] = stdout.split('\n')
    if (branch) return { branch }
  }
  return { branch: null }
}
