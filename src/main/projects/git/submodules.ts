import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git } from '@main/core/git/git'

export interface MovedSubmodule {
  path: string
  /** The commit that the worktree's index names. */
  recorded: string
  /** The commit that is checked out in the submodule. */
  head: string
}

/** The number of earlier commits of a worktree's HEAD that are compared. */
const EARLIER_CHECKOUTS = 30

/** The submodules that are only where an earlier checkout of this worktree has left them. */
export async function listForgottenSubmodules(worktree: string): Promise<string[]> {
  const moved = await listMovedSubmodules(worktree)
  if (moved.length === 0) return []
  const { stdout } = await git(worktree, [
    'log',
    '--walk-reflogs',
    `-${EARLIER_CHECKOUTS}`,
    '--format=%H',
    'HEAD',
    '--',
  ])
  const forgotten = new Set<string>()
  for (const commit of new Set(stdout.split('\n').filter(Boolean))) {
    const tree = (await git(worktree, ['ls-tree', '-z', commit, '--', ...moved.map(({ path }) => path)])).stdout
    for (const { path, head } of moved) if (tree.includes(` commit ${head}\t${path}\0`)) forgotten.add(path)
  }
  const isWork = await Promise.all([...forgotten].map((path) => submoduleHoldsWork(join(worktree, path))))
  return [...forgotten].filter((_, index) => !isWork[index])
}

/**
 * Whether a submodule has uncommitted changes, or is at a commit that no remote has. Untracked files do not count: they are
 * usually build output, and every checkout keeps them.
 */
export async function submoduleHoldsWork(directory: string): Promise<boolean> {
  const options = ['--untracked-files=no', '--ignore-submodules=untracked']
  const edits = await git(directory, ['--no-optional-locks', 'status', '--porcelain', ...options])
  if (edits.stdout !== '') return true
  return (await git(directory, ['rev-list', '-1', 'HEAD', '--not', '--remotes', '--tags'])).stdout !== ''
}

/** The initialised submodules that are at another commit than the recorded one. */
export async function listMovedSubmodules(worktree: string): Promise<MovedSubmodule[]> {
  if (!existsSync(join(worktree, '.gitmodules'))) return []
  const diff = [
    '--no-optional-locks',
    'diff',
    '--raw',
    '-z',
    '--no-abbrev',
    '--no-renames',
    '--ignore-submodules=dirty',
  ]
  const moved: MovedSubmodule[] = []
  for (const [, recorded = '', path = ''] of (await git(worktree, diff)).stdout.matchAll(
    /:160000 160000 (\w+) \w+ M\0([^\0]+)\0/g,
  )) {
    const head = (await git(join(worktree, path), ['rev-parse', 'HEAD'])).stdout.trim()
    moved.push({ path, recorded, head })
  }
  return moved
}
