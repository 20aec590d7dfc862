import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { parseEpicBranch } from '@shared/epic-branch'
import type { WorkBase } from '@shared/work-base'
import { fetchRemote } from './fetch-remote'
import type { LoginFor } from './remote-login'

/** Finds the branch of an epic, on the remote or else here. `issue` is its key or number. */
export async function findEpicBranch(
  issue: string | number,
  directory: string,
  { isRemote }: WorkBase,
  loginFor: LoginFor,
): Promise<{ branch: string | null }> {
  // Offline, the last fetched state is used.
  if (isRemote) await fetchRemote(directory, 'origin', { loginFor }).catch(() => {})

  const number = Number(/\d+$/.exec(`${issue}`)?.[0])
  // --format omits the "*" and "+" marks of checked-out branches.
  const remote = ['branch', '--remotes', '--format=%(refname:lstrip=3)', '--list', `origin/epic/*-${issue}-*`]
  const local = ['branch', '--format=%(refname:lstrip=2)', '--list', `epic/*-${issue}-*`]
  for (const listing of isRemote ? [remote, local] : [local]) {
    const { stdout } = await gitWithRetry(directory, listing)
    // The pattern also matches a number among the words of another epic's name.
    const branch = stdout.split('\n').find((name) => parseEpicBranch(name).epicNumber === number)
    if (branch) return { branch }
  }
  return { branch: null }
}
