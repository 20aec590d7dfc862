import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { logger } from '@main/core/logging/logger'

/** What Ivra itself writes into every worktree. */
const OWN_FILES = ['.mcp.json', '.claude/settings.json', '.claude/settings.local.json']
const OWN_FOLDERS = ['.claude/hooks/ivra/', '.ivra/scripts/', '.ivra/scratch/']

/** Whether a worktree has uncommitted changes of the user or an agent. */
export async function holdsWork(worktree: string): Promise<boolean> {
  return (await changedFiles(worktree)).length > 0
}

/** The same, with changes to committed files that somebody has told git to overlook. */
export async function holdsAnyWork(worktree: string): Promise<boolean> {
  const { stdout } = await git(worktree, ['ls-files', '-v', '-z'])
  if (/(^|\0)[a-z] /.test(stdout)) return true // Assumed to be unchanged.
  // With this setting git also looks at the files that it is to skip, if they are there.
  return (await changedFiles(worktree, ['-c', 'core.sparseCheckout=true'])).length > 0
}

/**
 * Keeps what a hard reset of a worktree would destroy under `refs/ivra/saved/`: commits that were never pushed, and
 * uncommitted changes as a commit that `git stash apply` brings back.
 */
export async function saveWork(worktree: string): Promise<void> {
  await saveHead(worktree)
  const files = await changedFiles(worktree)
  if (files.length > 0) await save(worktree, await commitChanges(worktree, files), 'uncommitted changes')
}

/** Keeps the commit that a worktree stands on, unless a remote or one of the `others` has it. */
export async function saveHead(worktree: string, others: string[] = []): Promise<void> {
  // A sandbox is a remote too, but what it holds ends with it.
  const remotes = ['--exclude=sandbox-*', '--remotes']
  const { stdout } = await git(worktree, ['rev-list', '-n', '1', 'HEAD', '--not', ...remotes, ...others])
  if (stdout) await save(worktree, stdout.trim(), 'unpushed commits')
}

/** Ends a rebase where it stands. The changes that git had put away for its time exist nowhere else, and become a stash. */
export async function quitRebase(worktree: string): Promise<void> {
  await git(worktree, ['rebase', '--quit'], { allow: [0, 1, 128] }) // Mostly there is none.
}

async function save(worktree: string, commit: string, what: string): Promise<void> {
  await git(worktree, ['update-ref', `refs/ivra/saved/${commit}`, commit])
  logger.info('git', 'saved-work', `Kept ${what} of ${worktree} as refs/ivra/saved/${commit}`)
}

async function changedFiles(worktree: string, settings: string[] = []): Promise<string[]> {
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all', '--ignore-submodules=none']
  const { stdout } = await git(worktree, [...settings, '--no-optional-locks', 'status', ...options])
  return stdout
    .split('\0')
    .filter((entry) => entry && !isOwn(entry.slice(0, 2), entry.slice(3)))
    .map((entry) => entry.slice(3))
}

function isOwn(status: string, file: string): boolean {
  if (file === '.ivra/workflows.json') return status === '??'
  return OWN_FILES.includes(file) || OWN_FOLDERS.some((folder) => file.startsWith(folder))
}

/** Commits files as they are on disk, beside every branch. Built like a stash, with the staged state as second parent. */
async function commitChanges(worktree: string, files: string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'ivra-index-'))
  const env = { ...process.env, ...AUTHOR, GIT_INDEX_FILE: join(folder, 'index') }
  const run = async (args: string[], options = {}) => (await git(worktree, args, { env, ...options })).stdout.trim()
  try {
    await run(['read-tree', 'HEAD'])
    // Where git is set up to refuse line ends that it would change, the work could not be saved.
    await run(['-c', 'core.safecrlf=false', 'update-index', '--add', '--remove', '-z', '--stdin'], {
      input: files.join('\0'),
    })
    const tree = await run(['write-tree'])
    // In the middle of a merge there is no staged state that could be written.
    const staged = await git(worktree, ['write-tree'], { allow: [0, 128] })
    const index = await run(['commit-tree', staged.stdout.trim() || tree, '-p', 'HEAD', '-m', 'Staged changes'])
    return await run(['commit-tree', tree, '-p', 'HEAD', '-p', index, '-m', `Uncommitted changes in ${worktree}`])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The user may have told git no name yet. */
const AUTHOR = {
  GIT_AUTHOR_NAME: 'Ivra',
  GIT_AUTHOR_EMAIL: 'ivra@localhost',
  GIT_COMMITTER_NAME: 'Ivra',
  GIT_COMMITTER_EMAIL: 'ivra@localhost',
}
