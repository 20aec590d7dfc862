import { randomBytes } from 'node:crypto'
import { mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { isRunning } from '@main/core/environment/is-running'
import { retryWhileInUse } from '@main/core/files/retry-while-in-use'
import { git } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'

const inUse = new Set<string>()

/** Runs `work` in a temporary worktree that stands on `commit` and has no files checked out. */
export async function withMergeWorktree<T>(
  repository: string,
  commit: string,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const name = `ivra-merge-${process.pid}-${randomBytes(6).toString('hex')}`
  const folder = join(tmpdir(), name)
  inUse.add(name)
  try {
    await mkdir(folder, { mode: 0o700 })
    await gitWithRetry(repository, ['worktree', 'add', '--no-checkout', '--detach', folder, commit])
    return await work(folder)
  } finally {
    await removeMergeWorktree(repository, folder)
    inUse.delete(name)
  }
}

/** Removes those of a repository's worktrees that a killed run made for a merge. They never hold anybody's work. */
export async function removeAbandonedMergeWorktrees(repository: string, worktrees: string[]): Promise<void> {
  for (const folder of worktrees.filter(isAbandoned)) await removeMergeWorktree(repository, folder)
  // Killed before git has made it a worktree, a run leaves an empty folder that no repository knows.
  for (const name of (await readdir(tmpdir())).filter(isAbandoned)) await rmdir(join(tmpdir(), name)).catch(() => {})
}

function isAbandoned(folder: string): boolean {
  const pid = Number(/^ivra-merge-(\d+)-[0-9a-f]{12}$/.exec(basename(folder))?.[1])
  // Another instance, with its own data directory, may be merging in the same repository.
  return pid === process.pid ? !inUse.has(basename(folder)) : pid > 0 && !isRunning(pid)
}

async function removeMergeWorktree(repository: string, folder: string): Promise<void> {
  // What another program keeps open must not fail a finished merge.
  await retryWhileInUse(() => rm(folder, { recursive: true, force: true })).catch(() => {})
  // The second --force is for a worktree that is still locked because git was killed while adding it.
  await git(repository, ['worktree', 'remove', '--force', '--force', folder]).catch(() => {})
}
