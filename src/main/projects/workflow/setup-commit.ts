import { existsSync, realpathSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { readProjectFile } from '@main/core/files/project-file'
import { GitStoppedError, git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { createTurns } from '@main/core/turns'
import type { UnfinishedSetup } from '@shared/window-bridge/groups/files'
import { differsForUser, listUpdatedScripts } from '../git/own-files'
import { WORKFLOW_PATH } from '../records/workflow-file'
import type { LoginFor } from '../remotes/remote-login'
import { commitStaged, stage, unstage } from './commit-staged'
import { type PushOutcome, pushCommand, pushOwnCommit } from './push-own-commit'

/** The files that Ivra writes or adds to. Everything else in `.claude` is the user's and may hold tokens. */
const SETUP_FILES = ['.ivra', '.claude/hooks/ivra', '.claude/settings.json', '.mcp.json']
const SHARED_FILES = ['.claude/settings.json', '.mcp.json']
const MESSAGE = 'chore: configure ivra agent directory'
/** For colleagues without Ivra, who look up where the server in `.mcp.json` comes from. */
const EXPLANATION = `Ivra is a desktop application that directs AI coding agents. The MCP
server "havrindel" and the hooks connect Claude Code to it. Without Ivra
they do nothing, and you can decline the server.`
const UNCHANGED = 'The setup files have no changes to commit'
const IGNORED =
  "The repository's .gitignore leaves them out, so they stay on this computer. Agents can work all the same."
const SPARSE = "This sparse checkout leaves out the folders of Ivra's files. Agents can work all the same."

/** The repository refuses the commit, for example by a hook or because a merge is under way. */
export class SetupCommitError extends Error {
  /** With it, the user can commit the files. */
  readonly command: string

  constructor(message: string, command: string, cause?: Error) {
    super(message, { cause })
    this.command = command
  }
}

/**
 * Commits the set-up files, and nothing else that is staged. Pushes too, unless that would publish other commits. When the
 * push has failed, calling it again repeats that.
 */
export async function commitSetupChanges(directory: string, loginFor: LoginFor): Promise<PushOutcome> {
  const readHead = () => git(directory, ['rev-parse', '--verify', '--quiet', 'HEAD'], { allow: [0, 1, 128] })
  try {
    const before = await readHead()
    await commitInTurn(directory)
    // A formatting hook may have left nothing to commit, and the latest commit is the user's then.
    const isSame = (await readHead()).stdout === before.stdout
    if (isSame && !(await hasUnpushedSetup(directory))) return { hasOrigin: false, pushed: false }
    const outcome = await pushOwnCommit(directory, SETUP_FILES, loginFor)
    // Where nobody can push to this branch, the user has pushed the files to another one, which may be merged by now.
    const isShared =
      isSame && outcome.pushProblem && ((await isSetupAtOrigin(directory)) || !(await hasUnpushedSetup(directory)))
    return isShared ? { hasOrigin: true, pushed: true } : outcome
  } finally {
    // The user learns of every other outcome now, and the next start need not mention it.
    const forgotten = markerOf(directory).then((marker) => rm(marker, { force: true }))
    await forgotten.catch(() => {}) // The error above says more.
  }
}

async function commitInTurn(directory: string): Promise<void> {
  const files = await listSetupFiles(directory)
  await inTurn(directory, async () => {
    await writeFile(await markerOf(directory), files.join('\n'))
    committing.add(directory)
    try {
      await commitFiles(directory, files)
    } catch (error) {
      await unstage(directory, files)
      throw error
    } finally {
      committing.delete(directory)
    }
  }).catch(async (error: Error) => {
    if (error.message !== UNCHANGED) throw error
    if (!(await isSetupCommitted(directory)) && !(await hasUnpushedSetup(directory))) throw error
  })
}

/**
 * The set-up files that are there, are not ignored by the repository and hold no uncommitted changes of the user. Fails when
 * there are none. Worktrees get Ivra's entries in the others when an agent starts; only sandboxes need them committed.
 */
async function listSetupFiles(directory: string): Promise<string[]> {
  // The project has been set up before, so other changes under `.ivra` may be the user's unfinished edits.
  const updated = await listUpdatedScripts(directory)
  if (updated.length > 0) return updated

  const existing = SETUP_FILES.filter((file) => existsWithoutLinks(directory, file))
  if (existing.length === 0) throw new Error('No setup files found to commit')

  // git adds nothing at all when it is given an ignored path.
  const ignored = await git(directory, ['check-ignore', '--', ...existing], { allow: [0, 1] })
  const kept = existing.filter((file) => !ignored.stdout.split('\n').includes(file))
  if (kept.length === 0) throw new Error(IGNORED)

  const files = await withoutOtherChanges(directory, kept)
  // Without paths git would commit everything that is staged.
  if (files.length === 0) throw new Error(UNCHANGED)
  return files
}

/** To be called before a project gets its first set-up files. */
export async function noteNewSetup(directory: string): Promise<void> {
  begun.add(directory)
  const marker = await markerOf(directory)
  if (!existsSync(marker) && !(await isSetupCommitted(directory))) await writeFile(marker, '')
}

/**
 * Finds the set-up files that an earlier run has neither committed nor pushed, for example because it was killed. Answers
 * once only, since the user may want to keep them back. Only for files that an earlier version of Ivra has updated it
 * answers until they are committed or restored, because git refuses to merge over them.
 */
export async function takeUnfinishedSetup(directory: string): Promise<UnfinishedSetup | undefined> {
  const marker = await markerOf(directory)
  if (begun.has(directory) || committing.has(directory)) return undefined
  if (!existsSync(marker)) {
    const updated = await listUpdatedScripts(directory)
    return updated.length > 0 ? { isCommitted: false, command: await commitCommand(directory, updated) } : undefined
  }
  await unstageInterruptedSetup(directory)
  await rm(marker, { force: true })
  if (!(await isSetupCommitted(directory))) {
    return { isCommitted: false, command: await commitCommand(directory, await listSetupFiles(directory)) }
  }
  const origin = await git(directory, ['remote', 'get-url', 'origin'], { allow: [0, 2, 128] })
  if (origin.code !== 0 || !(await hasUnpushedSetup(directory))) return undefined
  const branch = (await git(directory, ['symbolic-ref', '--short', 'HEAD'])).stdout.trim()
  return { isCommitted: true, command: pushCommand(branch) }
}

async function isSetupCommitted(directory: string): Promise<boolean> {
  return (await git(directory, ['cat-file', '-e', `HEAD:./${WORKFLOW_PATH}`], { allow: [0, 1, 128] })).code === 0
}

/** Unstages the set-up files of a run that was killed between staging and committing them. They stay on disk. */
export async function unstageInterruptedSetup(directory: string): Promise<void> {
  // The project's window would wait for a slow hook.
  if (committing.has(directory)) return
  await inTurn(directory, async () => {
    const marker = await markerOf(directory)
    if (!existsSync(marker)) return
    const listed = (await readFile(marker, 'utf8')).split('\n')
    const files = listed.filter(Boolean)
    if (files.length === 0) return
    await unstage(directory, files)
    await writeFile(marker, '')
  })
}

const inTurn = createTurns()
/** Directories whose set-up files are staged by this run. */
const committing = new Set<string>()

/** Projects that got their first set-up files from this run. */
const begun = new Set<string>()

/** A file in git's folder that exists until the set-up is committed and pushed. It lists the files that are staged. */
const markerOf = (directory: string) => gitPathOf(directory, 'ivra-setup-staged')

/** git refuses paths behind a link, and a link itself is none of Ivra's work. */
function existsWithoutLinks(directory: string, file: string): boolean {
  const path = join(directory, file)
  return existsSync(path) && realpathSync.native(path) === join(realpathSync.native(directory), file)
}

async function commitFiles(directory: string, files: string[]): Promise<void> {
  await stage(directory, files).catch(async (error: Error) => {
    const command = await commitCommand(directory, files)
    if (!/sparse/i.test(error.message)) throw new SetupCommitError(error.message, command, error)
    throw new SetupCommitError(SPARSE, `git sparse-checkout add .ivra .claude && ${command}`, error)
  })
  const list = ['diff', '--cached', '--name-only', '--relative', '-z', '--', ...files]
  const staged = (await git(directory, list)).stdout.split('\0')
  const changed = files.filter((file) => staged.some((path) => `${path}/`.startsWith(`${file}/`)))
  if (changed.length === 0) throw new Error(UNCHANGED)
  const obstacle = await findObstacle(directory)
  if (obstacle) throw new SetupCommitError(obstacle, await commitCommand(directory, changed))
  const chooseAgain = () => withoutOtherChanges(directory, changed)
  await commitStaged(directory, changed, `${MESSAGE}\n\n${EXPLANATION}`, chooseAgain).catch(async (error: Error) => {
    const reason =
      error instanceof GitStoppedError
        ? 'The commit was given up after 5 minutes. A git hook of the repository takes too long, or waits for an answer.'
        : error.message
    throw new SetupCommitError(reason, await commitCommand(directory, changed), error)
  })
}

/** Git's unfinished operations, by the file that it keeps during each. */
const OPERATIONS = {
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
  MERGE_HEAD: 'merge',
  CHERRY_PICK_HEAD: 'cherry-pick',
  REVERT_HEAD: 'revert',
}

/** Why nothing can be committed now, in words that end with what to do. */
async function findObstacle(directory: string): Promise<string | undefined> {
  const questions = Object.keys(OPERATIONS).flatMap((file) => ['--git-path', file])
  const paths = (await git(directory, ['rev-parse', ...questions])).stdout.split('\n')
  const operation = Object.values(OPERATIONS).find((_, index) => existsSync(resolve(directory, paths[index] ?? '')))
  if (operation) return `A ${operation} is under way. Agents can work all the same. Finish the ${operation} first.`
  // The files would vanish from the disk with the next checkout of a branch.
  const head = await git(directory, ['symbolic-ref', '--quiet', 'HEAD'], { allow: [0, 1] })
  if (head.code === 1) return 'No branch is checked out. Agents can work all the same. Check out a branch first.'
}

async function commitCommand(directory: string, files: string[]): Promise<string> {
  const option = (await hasCommitHook(directory)) ? '--no-verify ' : ''
  const paths = files.join(' ')
  return `git add ${paths} && git commit ${option}-m "${MESSAGE}" -- ${paths}`
}

/** Whether the branch has set-up commits that it lacks at origin. A squash merge brings their changes in another commit. */
async function hasUnpushedSetup(directory: string): Promise<boolean> {
  const branch = await git(directory, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { allow: [0, 1] })
  const published = `refs/remotes/origin/${branch.stdout.trim()}`
  // 128: origin has no such branch.
  const compare = ['diff', '--quiet', published, 'HEAD', '--', ...SETUP_FILES]
  const { code } = await git(directory, compare, { allow: [0, 1, 128] })
  if (code === 128) return !(await isSetupAtOrigin(directory))
  return code === 1 && listsSetup(directory, '--cherry-pick', '--right-only', `${published}...HEAD`)
}

/** Whether each set-up commit is on some branch of origin. */
const isSetupAtOrigin = async (directory: string) => !(await listsSetup(directory, 'HEAD', '--not', '--remotes=origin'))

async function listsSetup(directory: string, ...commits: string[]): Promise<boolean> {
  return (await git(directory, ['log', '--format=%s', ...commits])).stdout.split('\n').includes(MESSAGE)
}

async function hasCommitHook(directory: string): Promise<boolean> {
  const folder = await gitPathOf(directory, 'hooks')
  return ['pre-commit', 'commit-msg'].some((hook) => existsSync(join(folder, hook)))
}

async function withoutOtherChanges(directory: string, files: string[]): Promise<string[]> {
  const areShared = await Promise.all(files.map((file) => holdsOtherChanges(directory, file)))
  return files.filter((_, index) => !areShared[index])
}

/** Whether a shared file also has the user's uncommitted changes, which may be a token. */
async function holdsOtherChanges(directory: string, file: string): Promise<boolean> {
  if (!SHARED_FILES.includes(file)) return false
  const committed = await git(directory, ['show', `HEAD:./${file}`], { allow: [0, 128] })
  try {
    return differsForUser(committed.stdout, readProjectFile(directory, file))
  } catch {
    return true // Ivra leaves a file with a mistake as it is, so every change in it is the user's.
  }
}
