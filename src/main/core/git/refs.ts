import { git } from './git'

/** The commit that a ref such as "refs/heads/main" points to; undefined when there is no such ref. */
export async function findTip(repository: string, ref: string): Promise<string | undefined> {
  const args = ['rev-parse', '--verify', '--quiet', `${ref}^{commit}`]
  return (await git(repository, args, { allow: [0, 1] })).stdout.trim() || undefined
}

export const findBranchTip = (repository: string, branch: string) => findTip(repository, `refs/heads/${branch}`)

/** The branch that a repository has checked out; "main" when it has none. */
export async function currentBranch(repository: string): Promise<string> {
  return git(repository, ['symbolic-ref', '--short', 'HEAD']).then(
    ({ stdout }) => stdout.trim(),
    () => 'main',
  )
}
