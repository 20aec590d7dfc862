import { writeProjectFile } from '@main/core/files/project-file'
import { findBranchTip } from '@main/core/git/refs'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import type { FileToCommit } from '../contracts/source-control'
import { hasStagedChanges } from './merge-branches'
import { withMergeWorktree } from './merge-worktree'
import { moveBranch, WITHOUT_HOOKS } from './move-branch'

/** Commits files to a branch without checking it out, as the hosts do. */
export async function commitToBranch(repository: string, branch: string, files: FileToCommit[], message: string) {
  const start = await findBranchTip(repository, branch)
  if (!start) throw new Error(`There is no branch "${branch}" to commit to`)
  const commit = await withMergeWorktree(repository, start, async (folder) => {
    // Most of the files that hooks expect are missing in this worktree.
    const run = (...args: string[]) => gitWithRetry(folder, [...WITHOUT_HOOKS, '-c', 'core.safecrlf=false', ...args])
    await run('read-tree', 'HEAD')
    for (const { path, content } of files) writeProjectFile(folder, path, content)
    await run('add', '--', ...files.map(({ path }) => path))
    if (await hasStagedChanges(folder)) await run('commit', '-m', message)
    return (await run('rev-parse', 'HEAD')).stdout.trim()
  })
  if (commit !== start) await moveBranch(repository, branch, start, commit)
}
