import { git } from '@main/core/git/git'
import { hasSameChanges } from '@main/core/git/same-changes'

/**
 * The commit of the branch `base` at which `head` began, if `base` was rebased since, for example by `git pull --rebase`.
 * To git both then seem to have made the changes before that commit.
 */
export async function findStartBeforeRebase(
  repository: string,
  base: string,
  head: string,
): Promise<string | undefined> {
  // git looks for it in the reflog, which can be missing or too short.
  const args = ['merge-base', '--fork-point', `refs/heads/${base}`, head]
  const start = (await git(repository, args, { allow: [0, 1, 128] })).stdout.trim()
  // After a reset, `base` lacks these changes: a merge brings them back, so they are part of what is reviewed.
  return start && (await hasSameChanges(repository, base, start)) ? start : undefined
}

const AS_IVRA = ['-c', 'user.name=Ivra', '-c', 'user.email=ivra@localhost']
/** Gives the same commit each time. */
const AT_A_FIXED_TIME = { GIT_AUTHOR_DATE: '@0 +0000', GIT_COMMITTER_DATE: '@0 +0000' }

/**
 * The commit that `head` has to be merged into, so that exactly its own changes are merged: `tip`, the last commit of the
 * branch `base`, or after a rebase a commit with the same files that also descends from where `head` began.
 */
export async function findMergeTarget(repository: string, base: string, tip: string, head: string): Promise<string> {
  const start = await findStartBeforeRebase(repository, base, head)
  if (!start) return tip
  const join = [
    ...AS_IVRA,
    'commit-tree',
    `${tip}^{tree}`,
    '-p',
    tip,
    '-p',
    start,
    '-m',
    `Join ${base} before and after`,
  ]
  return (await git(repository, join, { env: { ...process.env, ...AT_A_FIXED_TIME } })).stdout.trim()
}
