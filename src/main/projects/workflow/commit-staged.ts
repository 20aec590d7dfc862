import { type GitResult, GitStoppedError, git } from '@main/core/git/git'

/** A hook may run all tests of the repository, or wait for somebody to type. */
const COMMIT_LIMIT_MS = 5 * 60_000

/** With core.safecrlf git would refuse files whose line endings it converts. */
const run = (directory: string, args: string[], allow?: number[]): Promise<GitResult> =>
  git(directory, ['-c', 'core.safecrlf=false', ...args], { allow, timeout: COMMIT_LIMIT_MS })

export const stage = (directory: string, paths: string[]) => run(directory, ['add', '--', ...paths])

/** Left staged, they would go into the user's next commit. */
export const unstage = (directory: string, paths: string[]) => run(directory, ['reset', '--quiet', '--', ...paths])

/**
 * Commits these staged files and folders, and nothing else that is staged. Formatting hooks may change the files and then
 * refuse the commit, or let it pass without their changes. In both cases a second commit takes the formatted files.
 * `chooseAgain` says which of them: a slow hook gives the user time to edit some.
 */
export async function commitStaged(
  directory: string,
  paths: string[],
  message: string,
  chooseAgain?: () => Promise<string[]>,
): Promise<void> {
  const failure = await run(directory, ['commit', '-m', message, '--', ...paths]).then(
    () => undefined,
    (error: Error) => error,
  )
  if (!failure) {
    // git has staged them as they were before the hooks.
    await unstage(directory, paths)
    await refuseOtherFiles(directory, paths)
  }
  const formatted = failure instanceof GitStoppedError ? [] : ((await chooseAgain?.()) ?? [])
  // Without paths, git would compare and commit all files.
  if (formatted.length === 0 || !(await areChanged(directory, formatted))) {
    if (failure) throw failure
    return
  }
  if (!failure) await undoCommit(directory)
  await unstage(directory, paths)
  await stage(directory, formatted)
  await commitStaged(directory, formatted, message)
}

const areChanged = async (directory: string, paths: string[]) =>
  (await run(directory, ['diff', '--quiet', '--', ...paths], [0, 1])).code === 1

/** Undoes the commit when a hook, such as one with `git add .`, has put the user's unfinished work into it. */
async function refuseOtherFiles(directory: string, paths: string[]): Promise<void> {
  const others = [':/', ...paths.map((path) => `:(exclude,literal)${path}`)]
  const added = await run(directory, ['diff-tree', '-r', '--root', '--no-commit-id', 'HEAD', '--', ...others])
  if (!added.stdout) return
  await undoCommit(directory)
  throw new Error('A git hook of the repository adds other files to the commit, so the commit was undone.')
}

const undoCommit = (directory: string) => run(directory, ['reset', '--quiet', '--soft', 'HEAD^'])
