import { existsSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { GitError, git } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { createTurns } from '@main/core/turns'
import { errorMessageOf } from '@shared/error-message'
import type { MergeResult } from '@shared/pull-requests'

interface BranchMerge {
  head: string
  base: string
  /** With it, one commit with this message takes the place of the branch's own commits. */
  squashMessage?: string
}

const ATTEMPTS = 10

// Most of the files that hooks expect are missing where the merge is made.
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null']

/**
 * Merges a branch into its base. Nobody's working files change, except where the base branch is checked out: there they
 * follow it, and a merge that would overwrite something is refused.
 */
export async function mergeBranches(repository: string, merge: BranchMerge): Promise<MergeResult> {
  for (let attempt = 1; ; attempt++) {
    const base = await commitOf(repository, merge.base)
    try {
      const merged = await buildMerge(repository, base, merge)
      if (merged === base) {
        return { merged: true, message: `Nothing to merge: ${merge.base} has every change of ${merge.head} already.` }
      }
      await moveBranch(repository, merge.base, base, merged)
      return { merged: true, message: 'Merged via local git' }
    } catch (error) {
      const isOutdated = (await commitOf(repository, merge.base)) !== base
      if (!isOutdated || attempt === ATTEMPTS) return { merged: false, message: explain(error, merge) }
    }
  }
}

async function commitOf(repository: string, branch: string): Promise<string> {
  return (await git(repository, ['rev-parse', '--verify', `refs/heads/${branch}`])).stdout.trim()
}

/** Makes the merge commit in a worktree of its own, and gives its id. */
async function buildMerge(repository: string, start: string, { head, base, squashMessage }: BranchMerge) {
  const folder = await mkdtemp(join(tmpdir(), 'ivra-merge-'))
  const run = (...args: string[]) => gitWithRetry(folder, [...WITHOUT_HOOKS, ...args])
  try {
    await gitWithRetry(repository, ['worktree', 'add', '--no-checkout', '--detach', folder, start])
    // git takes missing files for unchanged ones, so that only those are written that the merge concerns.
    await run('read-tree', 'HEAD')
    if (squashMessage === undefined) {
      await run('merge', '--no-ff', '-m', `Merge branch '${head}' into ${base}`, `refs/heads/${head}`)
    } else {
      await run('merge', '--squash', '--ff', `refs/heads/${head}`)
      if (await hasStagedChanges(folder)) await run('commit', '-m', squashMessage)
    }
    return (await run('rev-parse', 'HEAD')).stdout.trim()
  } finally {
    await git(repository, ['worktree', 'remove', '--force', folder]).catch(() => {})
    await rm(folder, { recursive: true, force: true })
  }
}

/** Of two merges at once in one worktree, git would stage that the files of the first are deleted. */
const inTurn = createTurns()

/** Moves a branch to a commit that follows `from`, unless it has moved meanwhile. */
async function moveBranch(repository: string, branch: string, from: string, to: string): Promise<void> {
  const worktree = await worktreeOf(repository, branch)
  if (!worktree) {
    await git(repository, ['update-ref', `refs/heads/${branch}`, to, from])
    return
  }
  // By default git overwrites ignored files, and sets edits aside that it may then fail to bring back.
  const options = [...WITHOUT_HOOKS, '-c', 'merge.autoStash=false']
  try {
    await inTurn(worktree, () =>
      gitWithRetry(worktree, [...options, 'merge', '--ff-only', '--no-overwrite-ignore', to]),
    )
  } catch (error) {
    throw new Error(`${worktree} has ${branch} checked out: ${(error as Error).message}`, { cause: error })
  }
}

async function worktreeOf(repository: string, branch: string): Promise<string | undefined> {
  const { stdout } = await git(repository, ['worktree', 'list', '--porcelain'])
  const worktrees = stdout.split('\n\n').map((text) => text.split('\n'))
  const [first] = worktrees.find((lines) => lines.includes(`branch refs/heads/${branch}`)) ?? []
  const path = first?.slice('worktree '.length)
  // git goes on listing worktrees whose folder was deleted by hand.
  return path && existsSync(path) ? path : undefined
}

export async function hasStagedChanges(worktree: string): Promise<boolean> {
  return (await git(worktree, ['diff', '--cached', '--quiet'], { allow: [0, 1] })).code === 1
}

function explain(error: unknown, { head, base }: BranchMerge): string {
  // git reports conflicts among its other output.
  const output = error instanceof GitError ? error.result.stdout.split('\n') : []
  const conflicts = output.filter((line) => line.startsWith('CONFLICT'))
  if (conflicts.length === 0) return errorMessageOf(error)
  const advice = `Nothing was merged. Merge ${base} into ${head}, resolve the conflicts there and try again.`
  return [...conflicts, advice].join('\n')
}
