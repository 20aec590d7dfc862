import { rm } from 'node:fs/promises'
import { type GitResult, GitStoppedError, git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'

/** A hook may run all tests of the repository, or wait for somebody to type. */
const COMMIT_LIMIT_MS = 5 * 60_000

/** With core.safecrlf git would refuse files whose line endings it converts. */
const run = (directory: string, args: string[], options?: Parameters<typeof git>[2]): Promise<GitResult> =>
  git(directory, ['-c', 'core.safecrlf=false', ...args], { ...options, timeout: COMMIT_LIMIT_MS })

export const stage = (directory: string, paths: string[]) => run(directory, ['add', '--', ...paths])

/** Left staged, they would go into the user's next commit. */
export function unstage(directory: string, paths: string[], { commit = [] as string[], env = process.env } = {}) {
  const options = ['--quiet', '--pathspec-from-file=-', '--pathspec-file-nul']
  return run(directory, ['--literal-pathspecs', 'reset', ...options, ...commit], { input: paths.join('\0'), env })
}

/**
 * Commits these staged files and folders, and nothing else that is staged. Formatting hooks may change the files and then
 * refuse the commit, or let it pass without their changes. In both cases a second attempt takes the formatted files.
 * `chooseAgain` says which of them: a slow hook gives the user time to edit some.
 */
export async function commitStaged(
  directory: string,
  paths: string[],
  message: string,
  chooseAgain: () => Promise<string[]>,
): Promise<void> {
  const unfinished = await listOtherChanges(directory, paths)
  const before = (await run(directory, ['rev-parse', 'HEAD'])).stdout.trim()

  async function commit(files: string[], ...options: string[]): Promise<void> {
    await run(directory, ['commit', '--allow-empty', ...options, '-m', message, '--', ...files])
    const { stdout } = await run(directory, ['diff-tree', '-r', '--name-only', '-z', before, 'HEAD'])
    const changed = stdout.split('\0').filter(Boolean)
    // Hooks add files that they generate, such as documentation, but "git add ." also adds the user's unfinished work.
    const others = changed.filter((path) => unfinished.has(path))
    const committed = changed.filter((path) => !unfinished.has(path))
    const undo = () => run(directory, ['reset', '--quiet', '--soft', before])
    // A formatting hook can turn the files back into what was committed before.
    if (committed.length === 0) await undo()
    else if (others.length > 0) {
      await leaveOut(directory, others, before).catch(async (error) => {
        await undo()
        throw error
      })
    }
    // git has staged them as they were before the hooks.
    await unstage(directory, [...paths, ...committed])
  }

  const failure = await commit(paths).then(
    () => undefined,
    (error: Error) => error,
  )
  const formatted = failure instanceof GitStoppedError ? [] : await chooseAgain()
  // Without paths, git would compare and commit all files.
  if (formatted.length === 0 || !(await areChanged(directory, formatted))) {
    if (failure) throw failure
    return
  }
  if (!failure) return commit(formatted, '--amend')
  await unstage(directory, paths)
  await stage(directory, formatted)
  await commit(formatted)
}

/** Takes files out of the latest commit, without the hooks, which would add them again, or change the message twice. */
async function leaveOut(directory: string, files: string[], before: string): Promise<void> {
  // The user's own index holds what they have staged of these files.
  const index = await gitPathOf(directory, 'ivra-commit-index')
  const env = { ...process.env, GIT_INDEX_FILE: index }
  try {
    await run(directory, ['read-tree', 'HEAD'], { env })
    await unstage(directory, files, { commit: [before], env })
    await run(directory, ['-c', 'core.hooksPath=/dev/null', 'commit', '--amend', '--no-edit'], { env })
  } finally {
    await rm(index, { force: true })
  }
}

async function listOtherChanges(directory: string, paths: string[]): Promise<Set<string>> {
  const others = [':/', ...paths.map((path) => `:(exclude,literal)${path}`)]
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all']
  const { stdout } = await run(directory, ['status', ...options, '--', ...others])
  // Another repository in the folder, such as a worktree, is listed with a slash, and committed without it.
  return new Set(stdout.split('\0').map((entry) => entry.slice(3).replace(/\/$/, '')))
}

const areChanged = async (directory: string, paths: string[]) =>
  (await run(directory, ['diff', '--quiet', '--', ...paths], { allow: [0, 1] })).code === 1
