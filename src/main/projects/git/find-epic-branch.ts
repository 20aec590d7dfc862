import { gitWithRetry } from '@main/core/git/retry-on-git-lock'

/** Finds the branch of an epic, on the remote or else here. `issue` is its key or number. */
export async function findEpicBranch(issue: string | number, directory: string): Promise<{ branch: string | null }> {
  // Without a connection, what is known here has to do.
  await gitWithRetry(directory, ['fetch', 'origin', '--quiet']).catch(() => {})

  // A format of our own leaves out the marks of branches that are checked out somewhere.
  const remote = ['branch', '--remotes', '--format=%(refname:lstrip=3)', '--list', `origin/epic/*-${issue}-*`]
  const local = ['branch', '--format=%(refname:lstrip=2)', '--list', `epic/*-${issue}-*`]
  for (const listing of [remote, local]) {
    const { stdout } = await gitWithRetry(directory, listing)
    const [branch] = stdout.split('\n')
    if (branch) return { branch }
  }
  return { branch: null }
}
