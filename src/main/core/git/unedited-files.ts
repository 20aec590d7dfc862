import { lstat, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorMessageOf } from '@shared/error-message'
import { isShippedFile } from '../files/shipped-files'
import { git } from './git'
import { hashFiles } from './hash-files'

/** Which changes inside submodules do not count. Untracked files there are usually build output. */
export type IgnoredInSubmodules = 'none' | 'untracked'

/**
 * Attributes by which git converts a file between the repository and the disk. Where they were added later, git lists files
 * as modified that nobody has edited: with other line endings, or committed before Git LFS was to hold them.
 */
const CONVERSIONS = ['text', 'crlf', 'eol', 'ident', 'working-tree-encoding', 'filter']

const EXAMINED_AT_ONCE = 200

/** git compares each file of the index with each path that it is given. */
const MOST_PATHS = 200
/** Windows allows 32,767 characters on a command line. */
const MOST_CHARS = 20_000

interface ModifiedFile {
  path: string
  /** The id of its content in the index. */
  blob: string
  size: number
  /** Changes with the file, and with its content in the index. */
  stamp: string
}

/** The results of earlier comparisons by worktree and stamp: the status is read every few seconds. */
const comparisons = new Map<string, Map<string, boolean>>()

/**
 * Of the files that git lists as modified and not staged, finds those that are exactly as a checkout writes them. With
 * "untracked", also finds the submodules that only have untracked files.
 */
export async function findUneditedFiles(
  worktree: string,
  modified: string[],
  ignored: IgnoredInSubmodules = 'none',
): Promise<Set<string>> {
  const unedited = new Set<string>()
  if (modified.length === 0) return unedited
  const diff = ['diff-files', '--raw', '-z', '--no-renames', `--ignore-submodules=${ignored}`, '--']
  // Without paths, git would examine every file of the worktree, as it has just done for the status.
  const areFew = modified.length <= MOST_PATHS && modified.join('').length <= MOST_CHARS
  const command = ['--literal-pathspecs', ...diff, ...(areFew ? modified : [])]
  const entries = (await git(worktree, command)).stdout.matchAll(/:(\d+) (\d+) (\w+) \w+ \w\0([^\0]+)\0/g)
  const changes = new Map(Array.from(entries, ([, from, to, blob = '', path = '']) => [path, { from, to, blob }]))

  const files: ModifiedFile[] = []
  async function examine(path: string): Promise<void> {
    const found = await lstat(join(worktree, path), { bigint: true }).catch(() => undefined)
    const change = changes.get(path)
    if (!change && found?.isDirectory()) unedited.add(path)
    // A changed mode is an edit, too.
    if (!change || change.from !== change.to || !found?.isFile()) return
    const stamp = [path, change.blob, found.ino, found.size, found.mtimeNs, found.ctimeNs].join('\0')
    files.push({ path, blob: change.blob, size: Number(found.size), stamp })
  }
  for (let start = 0; start < modified.length; start += EXAMINED_AT_ONCE) {
    await Promise.all(modified.slice(start, start + EXAMINED_AT_ONCE).map(examine))
  }

  const known = comparisons.get(worktree)
  const unknown = files.filter(({ stamp }) => !known?.has(stamp))
  // It fails when a file vanishes meanwhile. The next reading compares again.
  const found = await findCheckedOut(worktree, unknown).catch(() => undefined)
  const results = new Map<string, boolean>()
  for (const { path, stamp } of files) {
    const isUnedited = known?.get(stamp) ?? found?.has(path)
    if (isUnedited) unedited.add(path)
    if (isUnedited !== undefined) results.set(stamp, isUnedited)
  }
  comparisons.set(worktree, results)
  return unedited
}

/**
 * Runs a merge or a checkout, and again without the files that nobody has edited when git refuses to overwrite them.
 * `isReplaceable` can name further files that git may overwrite.
 */
export async function overUneditedFiles<T>(
  worktree: string,
  run: () => Promise<T>,
  isReplaceable = async (path: string) => isShippedFile(worktree, path),
): Promise<T> {
  try {
    return await run()
  } catch (error) {
    const files = listFilesInTheWay(errorMessageOf(error))
    const areReplaceable = async () => {
      const unedited = await findUneditedFiles(worktree, files)
      const edited = files.filter((path) => !unedited.has(path))
      return (await Promise.all(edited.map(isReplaceable))).every(Boolean)
    }
    // The user may edit a file while they are compared. The second time, only such files are compared again.
    if (files.length === 0 || !(await areReplaceable()) || !(await areReplaceable())) throw error

    try {
      // git takes a missing file for an unchanged one. On Windows, a file that is open in a program cannot be removed.
      for (const path of files) await rm(join(worktree, path))
      // git may not have named all of them.
      return await overUneditedFiles(worktree, run, isReplaceable)
    } catch (failure) {
      const restore = ['checkout-index', '--quiet', '-z', '--stdin']
      await git(worktree, restore, { input: files.join('\0'), allow: [0, 1, 128] })
      throw failure
    }
  }
}

/** The files that git names in its refusal. It cuts the message off after 4 KB, perhaps in the middle of a name. */
function listFilesInTheWay(message: string): string[] {
  const [, listed = ''] = IN_THE_WAY.exec(message) ?? []
  const files = listed.split('\n').flatMap((line) => line.slice(1) || [])
  return Buffer.byteLength(listed) > 3900 ? files.slice(0, -1) : files
}

const IN_THE_WAY = /local changes to the following files would be overwritten by \w+:\n((?:\t.+\n)+)/

async function findCheckedOut(worktree: string, files: ModifiedFile[]): Promise<Set<string>> {
  const conversions = await readConversions(worktree, files)
  const converted = files.filter(({ path }) => conversions.has(path))
  if (converted.length === 0) return new Set()

  // Files for Git LFS are large, so only those of the same size are read.
  const input = converted.map(({ blob }) => `${blob}\n`).join('')
  const sizes = (await git(worktree, ['cat-file', '--batch-check=%(objectsize)'], { input })).stdout.split('\n')
  const alike = converted.filter(({ size }, index) => sizes[index] === `${size}`)
  const hashes = await hashFiles(worktree, pathsOf(alike), '--no-filters')
  const found = new Set(alike.flatMap(({ path, blob }, index) => (hashes[index] === blob ? [path] : [])))

  // A filter may be slow, or download files.
  const others = converted.filter(({ path }) => !found.has(path) && !conversions.get(path)?.has('filter'))
  return new Set([...found, ...(await findSameAsWritten(worktree, pathsOf(others)))])
}

/** The conversions that apply to each file, for those that have any. */
async function readConversions(worktree: string, files: ModifiedFile[]): Promise<Map<string, Set<string>>> {
  const conversions = new Map<string, Set<string>>()
  if (files.length === 0) return conversions
  const input = pathsOf(files).join('\0')
  const { stdout } = await git(worktree, ['check-attr', '-z', '--stdin', ...CONVERSIONS], { input })
  for (const [, path = '', name = '', value = ''] of stdout.matchAll(/([^\0]+)\0([^\0]+)\0([^\0]*)\0/g)) {
    // With "auto", git leaves a file alone that was committed with Windows' line endings.
    if (['unspecified', 'unset', 'auto'].includes(value)) continue
    conversions.set(path, (conversions.get(path) ?? new Set()).add(name))
  }
  return conversions
}

/** Lets git write the files to a temporary folder, and compares. */
async function findSameAsWritten(worktree: string, paths: string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const folder = await mkdtemp(join(tmpdir(), 'ivra-checkout-'))
  try {
    const write = ['checkout-index', '--quiet', '-z', '--stdin', `--prefix=${folder}/`]
    await git(worktree, write, { input: paths.join('\0') })
    const hashes = await hashFiles(worktree, [...paths, ...paths.map((path) => join(folder, path))], '--no-filters')
    return paths.filter((_, index) => hashes[index] === hashes[paths.length + index])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const pathsOf = (files: ModifiedFile[]) => files.map(({ path }) => path)
