import { statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readProjectFile } from '@main/core/files/project-file'
import { isShippedFile } from '@main/core/files/shipped-files'
import { git } from '@main/core/git/git'
import { findUneditedFiles, type IgnoredInSubmodules, overUneditedFiles } from '@main/core/git/unedited-files'
import { errorMessageOf } from '@shared/error-message'
import { fullRefOf, type WorkBase } from '@shared/work-base'
import { SERVER, withoutIvraSettings } from '../workflow/agent-files'
import { listForgottenSubmodules } from './submodules'

/** Files that only Ivra writes, in every worktree. */
const OWN_FILES = ['.claude/settings.local.json']
const OWN_FOLDERS = ['.claude/hooks/ivra/', '.ivra/scripts/', '.ivra/scratch/']
/** Ivra adds its entries to these, and the rest is the user's. */
const SHARED_FILES = ['.mcp.json', '.claude/settings.json']

export interface ChangedFile {
  path: string
  /** Git's two letters: of the index, then of the working tree. */
  status: string
}

/** Leaves out the changes that Ivra or a checkout made, so that those of the user and the agents remain. */
export async function withoutOwnChanges<File extends ChangedFile>(
  worktree: string,
  files: File[],
  ignored?: IgnoredInSubmodules,
): Promise<File[]> {
  const isOfOthers = await Promise.all(
    files.map((file) => (SHARED_FILES.includes(file.path) ? hasUserChanges(worktree, file) : !isOwn(worktree, file))),
  )
  const changed = files.filter((_, index) => isOfOthers[index])
  const modified = changed.filter(({ status }) => status === ' M').map(({ path }) => path)
  const unedited = await findUneditedFiles(worktree, modified, ignored)
  const edited = changed.filter(({ path }) => !unedited.has(path))
  // `git lfs track` also touches the files that match, so that they are converted by the commit that adds the attribute.
  const work = edited.some(({ path }) => basename(path) === '.gitattributes') ? changed : edited
  const forgotten = work.length > 0 ? await listForgottenSubmodules(worktree) : []
  return work.filter(({ path }) => !forgotten.includes(path))
}

/**
 * Runs a merge or a checkout, and again without files that nobody has edited when git refuses to overwrite them. These can
 * also be Ivra's own untracked files, since the other branch brings its own, and shared files to which only Ivra has added
 * entries. The next session adds these again.
 */
export async function overOwnFiles<T>(worktree: string, command: () => Promise<T>): Promise<T> {
  const isOwnChange = async (path: string) =>
    SHARED_FILES.includes(path)
      ? !(await hasUserChanges(worktree, { path, status: ' M' }))
      : isShippedFile(worktree, path)
  const run = () => overUneditedFiles(worktree, command, isOwnChange)
  try {
    return await run()
  } catch (error) {
    const [, listed = ''] = IN_THE_WAY.exec(errorMessageOf(error)) ?? []
    const files = Array.from(listed.matchAll(/^\t(.+)$/gm), ([, path = '']) => ({ path, status: '??' }))
    // The local settings also hold what the user has allowed there.
    const isKept = files.some(({ path }) => OWN_FILES.includes(path))
    if (files.length === 0 || isKept || (await withoutOwnChanges(worktree, files)).length > 0) throw error
    await Promise.all(files.map(({ path }) => rm(join(worktree, path))))
    return run()
  }
}

/** Lists Ivra's committed scripts that an earlier version of Ivra has updated on disk. */
export async function listUpdatedScripts(directory: string): Promise<string[]> {
  const list = ['--no-optional-locks', 'diff', '--name-only', '--relative', '-z', '--diff-filter=M']
  // 129: the worktree has lost its repository.
  const { stdout } = await git(directory, [...list, '--', '.ivra/scripts'], { allow: [0, 128, 129] })
  return stdout.split('\0').filter((path) => isShippedFile(directory, path))
}

/** Undoes such updates in an agent's worktree, where they would block rebases and get into commits. */
export async function restoreUpdatedScripts(directory: string): Promise<void> {
  // In the user's own checkout, `.git` is usually a folder.
  if (!statSync(join(directory, '.git'), { throwIfNoEntry: false })?.isFile()) return
  const files = await listUpdatedScripts(directory)
  // `git checkout` would fail while the index is locked, also by a lock that a killed git has left behind.
  if (files.length > 0) await git(directory, ['checkout-index', '--force', '--', ...files])
}

/**
 * Finds Ivra's set-up files that a branch would bring into the base, and shared files to which it would bring only Ivra's
 * entries, apart from those of the user's own commits. An agent's `git add -A` stages them where the user has not shared them
 * yet. `start` is the commit at which the branch began.
 */
export async function findAddedOwnFiles(
  worktree: string,
  branch: string,
  base: WorkBase,
): Promise<{ start: string; files: string[] }> {
  const [from, to] = [fullRefOf(base), `refs/heads/${branch}`]
  // 1: they have no commit in common. 128: one of them does not exist.
  const start = (await git(worktree, ['merge-base', from, to], { allow: [0, 1, 128] })).stdout.trim()
  if (!start) return { start, files: [] }

  const paths = ['.ivra/workflows.json', ...OWN_FILES, ...OWN_FOLDERS, ...SHARED_FILES]
  async function listChanged(...args: string[]): Promise<string[]> {
    const options = ['-z', '--name-only', '--no-renames', '--diff-filter=AM', '--', ...paths]
    const { stdout } = await git(worktree, [...args, ...options], { allow: [0, 128] })
    return stdout.split('\0').map((path) => path.trim())
  }
  async function isOfIvra(path: string): Promise<boolean> {
    const [before, after] = await Promise.all(
      [start, to].map((commit) => git(worktree, ['show', `${commit}:${path}`], { allow: [0, 128] })),
    )
    if (!before || !after) return false
    if (!SHARED_FILES.includes(path)) return before.code !== 0
    // An issue can ask to remove Ivra's entries, or to allow a command that Ivra also recommends.
    if (before.stdout.includes(SERVER) || !after.stdout.includes(SERVER)) return false
    try {
      return !differsForUser(before.stdout, after.stdout)
    } catch {
      return false
    }
  }

  const changed = (await listChanged('diff', start, to)).filter(Boolean)
  if (changed.length === 0) return { start, files: [] }
  const byAgent = await listChanged('log', '--format=', to, '--not', from, 'main-worktree/HEAD')
  const ofIvra = await Promise.all(changed.map(isOfIvra))
  return { start, files: changed.filter((path, index) => ofIvra[index] && byAgent.includes(path)) }
}

const IN_THE_WAY = /untracked working tree files would be overwritten by \w+:\n((?:\t.+\n)+)/

/** Whether the commit that is checked out has the file. A new file that was staged does not count. */
const isCommitted = ({ status }: ChangedFile) => !/^[?A]/.test(status)

function isOwn(worktree: string, file: ChangedFile): boolean {
  const { path } = file
  if (OWN_FILES.includes(path)) return true
  // Once they are committed, the user may edit or delete them.
  if (isCommitted(file)) return isShippedFile(worktree, path)
  return path === '.ivra/workflows.json' || OWN_FOLDERS.some((folder) => path.startsWith(folder))
}

async function hasUserChanges(worktree: string, file: ChangedFile): Promise<boolean> {
  const { path } = file
  const committed = isCommitted(file) ? (await git(worktree, ['show', `HEAD:${path}`], { allow: [0, 128] })).stdout : ''
  try {
    return differsForUser(committed, readProjectFile(worktree, path))
  } catch {
    return isCommitted(file) // Ivra never edits a file that it cannot parse.
  }
}

/** Compares the entries of a shared file that are not Ivra's. Throws for a text that is no JSON. */
export function differsForUser(one: string, other: string | undefined): boolean {
  const userPartOf = (text = '') => withoutIvraSettings(JSON.parse(text || '{}'))
  return !isDeepStrictEqual(userPartOf(one), userPartOf(other))
}
