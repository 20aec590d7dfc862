import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { hashFiles } from '@main/core/git/hash-files'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import type { IgnoredInSubmodules } from '@main/core/git/unedited-files'
import { type ChangedFile, withoutOwnChanges } from './own-files'

/** Whether a worktree has uncommitted changes by the user or an agent, or new files in a submodule. */
export async function holdsWork(worktree: string): Promise<boolean> {
  return (await listUncommittedWork(worktree, 'none')).length > 0
}

/**
 * The files with uncommitted changes, including edits that `git status` hides. A submodule's untracked files are usually
 * build output, and an agent that is told of them might commit them.
 */
export async function listUncommittedWork(
  worktree: string,
  ignored: IgnoredInSubmodules = 'untracked',
): Promise<string[]> {
  const [changed, hidden] = await Promise.all([listChangedFiles(worktree, ignored), listHiddenEdits(worktree)])
  return listWork(worktree, [...changed, ...hidden.map((path) => ({ path, status: 'hidden' }))], ignored)
}

/** The same as `listUncommittedWork` once `revealHiddenEdits` has run, without listing the whole index again. */
export async function listRevealedWork(worktree: string): Promise<string[]> {
  return listWork(worktree, await listChangedFiles(worktree))
}

/** Stages all work in a worktree. The changes that Ivra made stay out, also when an agent has staged them. */
export async function stageWork(worktree: string): Promise<void> {
  const changed = (await listChangedFiles(worktree)).filter(({ isInConflict }) => !isInConflict)
  const work = new Set(await withoutOwnChanges(worktree, changed))
  const own = changed.filter((file) => !work.has(file))
  // There may be more of them than a command line can hold.
  const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul']
  const input = ['.', ...own.map(({ path }) => `:(exclude,literal)${path}`)].join('\0')
  await gitWithRetry(worktree, ['add', '--all', ...fromInput], { input })

  // During a merge, the changes from the other branch are staged already and must stay so.
  const merge = await git(worktree, ['rev-parse', '--quiet', '--verify', 'MERGE_HEAD'], { allow: [0, 1] })
  const staged = own.filter(({ status }) => !/^[ ?]/.test(status)).map(({ path }) => path)
  if (staged.length > 0 && merge.code === 1) {
    const reset = ['--literal-pathspecs', 'reset', '--quiet', ...fromInput]
    await gitWithRetry(worktree, reset, { input: staged.join('\0') })
  }
}

/** Clears `--assume-unchanged` and `--skip-worktree` on edited files, so that a stash or a reset sees the edits. */
export async function revealHiddenEdits(worktree: string): Promise<void> {
  const input = (await listHiddenEdits(worktree)).join('\0')
  if (!input) return
  // git applies only one of these options per run.
  for (const option of ['--no-assume-unchanged', '--no-skip-worktree']) {
    await git(worktree, ['update-index', option, '-z', '--stdin'], { input })
  }
}

/** The untracked and ignored files that checking out `target` would overwrite. */
export async function listFilesInTheWay(worktree: string, target: string): Promise<string[]> {
  const diff = ['diff-tree', '-r', '-z', '--name-only', '--diff-filter=A', 'HEAD', target, '--']
  const found = new Set<string>()
  for (const added of entriesOf((await git(worktree, diff)).stdout)) {
    for (const path of await filesAt(worktree, added)) found.add(path)
  }
  return listWork(
    worktree,
    [...found].map((path) => ({ path, status: '??' })),
  )
}

const listWork = async (worktree: string, files: ChangedFile[], ignored?: IgnoredInSubmodules) =>
  (await withoutOwnChanges(worktree, files, ignored)).map(({ path }) => path)

/** The file at a path or in place of one of its folders, or the untracked files of a folder at that path. */
async function filesAt(worktree: string, path: string): Promise<string[]> {
  let current = ''
  for (const step of path.split('/')) {
    current = current ? `${current}/${step}` : step
    const found = await lstat(join(worktree, current)).catch(() => undefined)
    if (!found) return []
    if (!found.isDirectory()) return [current]
  }
  return entriesOf((await git(worktree, ['ls-files', '--others', '-z', '--', `:(literal)${path}`])).stdout)
}

async function listChangedFiles(
  worktree: string,
  ignored: IgnoredInSubmodules = 'none',
): Promise<(ChangedFile & { isInConflict: boolean })[]> {
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all', `--ignore-submodules=${ignored}`]
  const { stdout } = await git(worktree, ['--no-optional-locks', 'status', ...options])
  return entriesOf(stdout).map((entry) => ({
    path: entry.slice(3),
    status: entry.slice(0, 2),
    isInConflict: /^(U|.U|AA|DD)/.test(entry),
  }))
}

async function listHiddenEdits(worktree: string): Promise<string[]> {
  const { stdout } = await git(worktree, ['ls-files', '-v', '--stage', '-z'])
  // A lower-case tag marks "assume unchanged", "S" marks "skip worktree".
  const marked = stdout.matchAll(/(?:^|\0)[a-zS] 100\d+ (\w+) \d\t([^\0]+)/g)
  const files: { blob: string; path: string }[] = []
  for (const [, blob = '', path = ''] of marked) {
    if ((await lstat(join(worktree, path)).catch(() => undefined))?.isFile()) files.push({ blob, path })
  }
  const blobs = await hashFiles(
    worktree,
    files.map(({ path }) => path),
  )
  return files.filter(({ blob }, index) => blob !== blobs[index]).map(({ path }) => path)
}

const entriesOf = (output: string) => output.split('\0').filter(Boolean)
