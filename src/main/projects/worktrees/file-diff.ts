import { lstat, readFile, readlink } from 'node:fs/promises'
import { resolve } from 'node:path'
import { resolveProjectPath } from '@main/core/files/project-file'
import { assertDiffSize } from '@main/core/git/diff-limit'
import { git } from '@main/core/git/git'
import { type DiffStats, fileNames } from '@shared/worktree-status'
import type { RunInSandbox } from '../project-sandboxes'

/** Where the files of a worktree are: here, or in a sandbox. */
interface WorktreePlace {
  git(args: string[]): Promise<string>
  read(file: string): Promise<string>
}

export function placeOnHost(worktree: string): WorktreePlace {
  return {
    git: async (args) => (await git(worktree, args)).stdout,
    async read(file) {
      const path = resolve(worktree, file)
      const found = await lstat(path)
      // As in git's own diffs, the content of a link is its target's path.
      if (found.isSymbolicLink()) return readlink(path)
      assertDiffSize(found.size)
      return readFile(resolveProjectPath(worktree, file), 'utf8')
    },
  }
}

export function placeInSandbox(run: RunInSandbox, sandboxName: string, directory: string): WorktreePlace {
  return {
    git: (args) => run(sandboxName, directory, ['git', ...args]),
    read: (file) => run(sandboxName, directory, ['cat', '--', file]),
  }
}

/** Gives the diff of a file named as in its worktree's status, or the whole text of an untracked one. */
export async function readFileDiff(place: WorktreePlace, path: string, untracked: boolean): Promise<string> {
  const names = fileNames(path)
  // A fully staged file does not differ from the index.
  const text = untracked
    ? await place.read(names.at(-1) as string)
    : (await diff(place, names)) || (await diff(place, names, 'HEAD'))
  assertDiffSize(text.length)
  return text
}

/** Gives what HEAD has changed in a file since it branched off from `base`, a full ref name. */
export async function readCommittedDiff(place: WorktreePlace, base: string, path: string): Promise<string> {
  const text = await diff(place, [path], `${base}...HEAD`)
  assertDiffSize(text.length)
  return text
}

export async function readDiffStats(place: WorktreePlace): Promise<DiffStats> {
  const output = await place.git(['diff', '--numstat', '--no-renames', '-z'])
  return Object.fromEntries(
    output.split('\0').flatMap((line): [string, DiffStats[string]][] => {
      const [, added, removed, name] = /^(\d+|-)\t(\d+|-)\t(.+)$/s.exec(line) ?? []
      if (!name) return []
      return [[name, added === '-' ? 'binary' : { added: Number(added), removed: Number(removed) }]]
    }),
  )
}

function diff(place: WorktreePlace, names: string[], ...range: string[]): Promise<string> {
  return place.git(['--literal-pathspecs', 'diff', '--no-ext-diff', '--no-color', ...range, '--', ...names])
}
