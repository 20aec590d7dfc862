import { access, chmod, constants, lstat, readdir, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { git } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { logger } from '@main/core/logging/logger'
import { excludeFromGit } from './exclude-from-git'

/** Compilers, test runners and the like also leave out names that begin with a dot. */
const PREFIX = '.ivra-undeletable-'

/**
 * Renames files, or the read-only folder that holds them, so that git ignores them. A container that runs as root leaves
 * folders in which the user can neither delete nor replace a file. They can be renamed, but not moved to another folder.
 */
export async function setAside(worktree: string, files: string[]): Promise<void> {
  if (files.length === 0) return
  await excludeFromGit(worktree, `${PREFIX}*`)
  const places = await Promise.all(files.map(async (file) => (await findReadOnlyFolder(worktree, file)) ?? file))
  for (const place of new Set(places)) {
    const path = join(worktree, place)
    const kept = join(dirname(path), `${PREFIX}${Date.now()}-${basename(path)}`)
    await rename(path, kept).then(
      () => logger.warn('git', 'worktree', `${path} cannot be deleted or read, and was renamed to ${kept}`),
      (error) => logger.warn('git', 'worktree', `${path} can be neither deleted nor renamed`, `${error}`),
    )
  }
}

/** Deletes a worktree's untracked files, or sets them aside, perhaps with tracked ones of the same folder. */
export async function deleteUntrackedFiles(worktree: string): Promise<void> {
  const clean = async () => (await gitWithRetry(worktree, ['clean', '-fd'], { allow: [0, 1] })).code === 0
  if (await clean()) return
  // Go makes the folders of its module cache read-only.
  for (const path of await listUndeleted(worktree)) await makeWritable(join(worktree, path))
  if (!(await clean())) await setAside(worktree, await listUndeleted(worktree))
}

/** The tracked files that a checkout could not replace because their folder is read-only. */
export async function listIrreplaceableFiles(worktree: string): Promise<string[]> {
  const changed = pathsOf((await git(worktree, ['diff', '--name-only', '-z'])).stdout)
  const folders = await Promise.all(changed.map((file) => findReadOnlyFolder(worktree, file)))
  return changed.filter((_, index) => folders[index])
}

export async function listUnreadableFiles(worktree: string, files: string[]): Promise<string[]> {
  const unreadable: string[] = []
  for (const file of files) {
    const path = join(worktree, file)
    if ((await isRefused(path, constants.R_OK)) && (await lstat(path)).isFile()) unreadable.push(file)
  }
  return unreadable
}

/**
 * What `git clean` would still delete. `git ls-files` also lists folders in which it keeps everything: ignored files, or
 * the commits of another repository.
 */
async function listUndeleted(worktree: string): Promise<string[]> {
  const { stdout } = await gitWithRetry(worktree, ['-c', 'core.quotePath=false', 'clean', '-nd'])
  return [...stdout.matchAll(/^Would remove (.+?)\/?$/gm)].map(([, path = '']) => path)
}

/** The outermost folder on the way to a file in which the user can delete and create nothing. */
async function findReadOnlyFolder(worktree: string, file: string): Promise<string | undefined> {
  for (let end = file.indexOf('/'); end !== -1; end = file.indexOf('/', end + 1)) {
    const folder = file.slice(0, end)
    if (await isRefused(join(worktree, folder), constants.W_OK)) return folder
  }
  return undefined
}

const isRefused = (path: string, mode: number) =>
  access(path, mode).then(
    () => false,
    ({ code }) => code === 'EACCES',
  )

async function makeWritable(folder: string): Promise<void> {
  // `chmod` would follow a link, perhaps to a folder of the user's.
  if (!(await lstat(folder)).isDirectory()) return
  await chmod(folder, 0o700).catch(() => {}) // It belongs to another user.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) if (entry.isDirectory()) await makeWritable(join(folder, entry.name))
}

const pathsOf = (output: string) => output.split('\0').filter(Boolean)
