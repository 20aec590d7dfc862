import { GitError, git } from '@main/core/git/git'
import { findBranchTip } from '@main/core/git/refs'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { errorMessageOf } from '@shared/error-message'
import type { MergeResult } from '@shared/pull-requests'
import { withMergeWorktree } from './merge-worktree'
import { moveBranch, WITHOUT_HOOKS } from './move-branch'
import { findMergeTarget } from './rebased-base'

interface BranchMerge {
  head: string
  /** The commit that is merged, even if the branch has moved on since. */
  headCommit: string
  base: string
  /** Squashes the branch's commits into one with this message. */
  squashMessage?: string
}

interface Merge {
  ref: string
  message: string
  /** "ff" makes a merge commit only when a fast-forward is not possible. */
  how: 'ff' | 'no-ff' | 'squash'
}

type MergeOutcome =
  { kind: 'merged'; commit: string } | { kind: 'up_to_date' } | { kind: 'conflict'; conflicts: string[] }

const ATTEMPTS = 10

/** Merges a pull request's branch into its base, and names the commit that this has made. Every failure is in the answer. */
export async function mergeBranches(
  repository: string,
  { head, headCommit, base, squashMessage }: BranchMerge,
): Promise<MergeResult & { commit?: string }> {
  try {
    const outcome = await mergeIntoBranch(repository, base, {
      ref: headCommit,
      message: squashMessage ?? `Merge branch '${head}' into ${base}`,
      how: squashMessage === undefined ? 'no-ff' : 'squash',
    })
    if (outcome.kind === 'conflict') {
      const advice = `Nothing was merged. Merge ${base} into ${head}, resolve the conflicts there and try again.`
      return { merged: false, message: [...outcome.conflicts, advice].join('\n') }
    }
    if (outcome.kind === 'merged') return { merged: true, message: 'Merged via local git', commit: outcome.commit }
    return { merged: true, message: `Nothing to merge: ${base} has every change of ${head} already.` }
  } catch (error) {
    return { merged: false, message: errorMessageOf(error) }
  }
}

/**
 * Merges into a branch without checking it out. Working files change only where the branch is checked out already, and
 * a merge that would overwrite changes there is refused. Retries when the branch moves meanwhile.
 */
export async function mergeIntoBranch(repository: string, branch: string, merge: Merge): Promise<MergeOutcome> {
  for (let attempt = 1; ; attempt++) {
    const start = await findBranchTip(repository, branch)
    if (!start) throw new Error(`There is no branch "${branch}" to merge into`)
    try {
      const merged = await buildMerge(repository, branch, start, merge)
      if (merged === start) return { kind: 'up_to_date' }
      await moveBranch(repository, branch, start, merged)
      return { kind: 'merged', commit: merged }
    } catch (error) {
      if (attempt < ATTEMPTS && (await findBranchTip(repository, branch)) !== start) continue
      // git reports conflicts on its standard output.
      const output = error instanceof GitError ? error.result.stdout.split('\n') : []
      const conflicts = output.filter((line) => line.startsWith('CONFLICT'))
      if (conflicts.length === 0) throw error
      return { kind: 'conflict', conflicts }
    }
  }
}

/** Whether merging two branches would conflict. False when git cannot tell, as before version 2.38. */
export async function hasConflicts(repository: string, base: string, head: string): Promise<boolean> {
  const [baseRef, headRef] = [`refs/heads/${base}`, `refs/heads/${head}`]
  const conflictsWith = async (target: string) => {
    const args = ['merge-tree', '--write-tree', '--name-only', target, headRef]
    const result = await git(repository, args, { allow: [0, 1] }).catch(() => undefined)
    // An unknown branch also exits with 1, but prints no tree.
    return result?.code === 1 && result.stdout !== ''
  }
  if (!(await conflictsWith(baseRef))) return false
  // After a rebase of the base, git may have compared changes that both branches have.
  const target = await findMergeTarget(repository, base, baseRef, headRef).catch(() => baseRef)
  return target === baseRef || conflictsWith(target)
}

export async function hasStagedChanges(worktree: string): Promise<boolean> {
  return (await git(worktree, ['diff', '--cached', '--quiet'], { allow: [0, 1] })).code === 1
}

/** Makes the merge commit in a temporary worktree and returns its id. */
async function buildMerge(
  repository: string,
  branch: string,
  start: string,
  { ref, message, how }: Merge,
): Promise<string> {
  const target = how === 'ff' ? start : await findMergeTarget(repository, branch, start, ref)
  return withMergeWorktree(repository, target, async (folder) => {
    // Most of the files that hooks expect are missing in this worktree.
    const run = (...args: string[]) => gitWithRetry(folder, [...WITHOUT_HOOKS, ...args])
    // git treats missing files as unchanged, so only the files that the merge concerns are written.
    await run('read-tree', 'HEAD')
    if (how === 'squash' || target !== start) {
      await run('merge', ...(how === 'squash' ? ['--squash'] : ['--no-ff', '--no-commit']), ref)
      // The new commit follows the branch, not the target.
      await run('update-ref', '--no-deref', 'HEAD', start)
      if (await hasStagedChanges(folder)) await run('commit', '-m', message)
    } else {
      await run('merge', `--${how}`, '-m', message, ref)
    }
    return (await run('rev-parse', 'HEAD')).stdout.trim()
  })
}
