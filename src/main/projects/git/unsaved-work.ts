import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { type ChangedFile, withoutOwnChanges } from './own-files'

type IgnoredInSubmodules = 'none' | 'untracked'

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
  return listWork(worktree, [...changed, ...hidden.map((path) => ({ path, isCommitted: true }))])
}

/** The same as `listUncommittedWork` once `revealHiddenEdits` has run, without listing the whole index again. */
export async function listRevealedWork(worktree: string): Promise<string[]> {
  return listWork(worktree, await listChangedFiles(worktree))
}

/** Stages all work in a worktree. The changes that Ivra made stay out, also when an agent has staged them. */
export async function stageWork(worktree: string): Promise<void> {
  const changed = (await listChangedFiles(worktree)).filter(({ isInConflict }) => !isInConflict)
  const work = new Set(await withoutOwnChanges(worktree, changed))
  const own = changed.filter((file) => !work.has(file)).map(({ path }) => path)
  await gitWithRetry(worktree, ['add', '--all', '--', '.', ...own.map((path) => `:(exclude,literal)${path}`)])

  // During a merge, the changes from the other branch are staged already and must stay so.
  const merge = await git(worktree, ['rev-parse', '--quiet', '--verify', 'MERGE_HEAD'], { allow: [0, 1] })
  if (own.length > 0 && merge.code === 1) {
    await gitWithRetry(worktree, ['--literal-pathspecs', 'reset', '--quiet', '--', ...own])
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
    [...found].map((path) => ({ path, isCommitted: false })),
  )
}

const listWork = async (worktree: string, files: ChangedFile[]) =>
  (await withoutOwnChanges(worktree, files)).map(({ path }) => path)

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
    isCommitted: !/^[?A]/.test(entry),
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
  if (files.length === 0) return []
  const input = files.map(({ path }) => `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"\n`).join('')
  const blobs = (await git(worktree, ['hash-object', '--stdin-paths'], { input })).stdout.split('\n')
  return files.filter(({ blob }, index) => blob !== blobs[index]).map(({ path }) => path)
}

const entriesOf = (output: string) => output.split('\0').filter(Boolean)
