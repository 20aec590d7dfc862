import { git } from '@main/core/git/git'
import { parseWorktreeOutput } from '@main/core/git/worktree-list'
import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import type { WorkBase } from '@shared/work-base'
import { ProgramError, succeeds } from '../run-isolation-program'
import { gitInSandbox, type SandboxGit, SOURCE_MOUNT, sandboxExecArgs, sbx, toSandboxPath } from './sbx'

const WORKTREES = '/tmp/ivra-worktrees'
/** The first fetch of a large repository copies all of it. */
const FETCH_TIMEOUT_MS = 10 * 60_000

/** The clone has ignore rules of its own. Like `syncWorktree` on the host, for an agent's Python environment. */
const IGNORE_PYTHON_ENVIRONMENT = `exclude=$(git rev-parse --git-path info/exclude)
[ -n "$(git ls-files -- ':(glob)**/.venv/**')" ] || grep -qxF .venv/ "$exclude" || echo .venv/ >> "$exclude"`

/** A tab of a project that runs in a sandbox. */
export interface SandboxTab {
  tabId: string
  sandboxName: string
  repoRoot: string
}

interface Propagation extends SandboxTab {
  worktreePath: string
  base: WorkBase
  /** The tab's own branch, to which its agent returns between tasks. */
  ownBranch?: string
  /** A resumed agent goes on where it was, also on a branch that it has made itself. */
  isResume: boolean
  /** Uncommitted work of an earlier task was moved to this directory of the sandbox. */
  onWorkKept(directory: string): void
}

/** The ref of a sandbox's copy of a host branch. */
export const hostRefOf = (branch: string) => `refs/remotes/host/${branch}`
export const baseRefOf = ({ branch, isRemote }: WorkBase) =>
  isRemote ? `refs/remotes/origin/${branch}` : hostRefOf(branch)

/**
 * Gives the tab a worktree in the sandbox on the branch of its host worktree. Unpushed work exists nowhere else, so
 * branches only move forward and nothing is removed. Undefined when the host worktree has no branch to carry.
 */
export async function propagateBranchToSandbox(tab: Propagation): Promise<string | undefined> {
  const branch = await git(tab.worktreePath, ['branch', '--show-current']).then(
    ({ stdout }) => stdout.trim(),
    (error) => void logger.warn('sandbox', 'propagate', 'Failed to read the host branch', errorMessageOf(error)),
  )
  if (!branch) return (await findSandboxWorktree(tab))?.path

  await followHost(tab, tab.base, tab.ownBranch).catch((error) =>
    logger.warn('sandbox', 'propagate', 'Failed to fetch from source mount', errorMessageOf(error)),
  )
  try {
    await checkOutBranch(tab, branch)
  } catch (error) {
    const message = `Failed to create sandbox worktree for branch "${branch}": ${errorMessageOf(error)}`
    logger.error('sandbox', 'propagate', message)
    throw new Error(message, { cause: error })
  }
  const ignore = sandboxExecArgs(tab.sandboxName, ['sh', '-c', IGNORE_PYTHON_ENVIRONMENT], { directory: pathOf(tab) })
  await succeeds(sbx(ignore))
  logger.info('sandbox', 'propagate', `Branch "${branch}" propagated — sandbox worktree at ${pathOf(tab)}`)
  return pathOf(tab)
}

async function checkOutBranch(tab: Propagation, branch: string): Promise<void> {
  const path = pathOf(tab)
  const root = rootGitOf(tab)
  const inside = gitInSandbox(tab.sandboxName, path)
  await succeeds(root(['worktree', 'prune']))
  const existing = await findSandboxWorktree(tab)

  if (existing?.branch !== branch) {
    if (existing && tab.isResume) return
    const isReusable = existing && (await isClean(inside)) && !(await hasCommitsBeyond(inside, '--branches'))
    if (existing && !isReusable) {
      const kept = `${path}-kept-${Date.now()}`
      await root(['worktree', 'move', path, kept])
      tab.onWorkKept(kept)
    }
    // These fail for a branch that exists, which then stays where it is.
    const createAt = (start: string) => succeeds(root(['branch', '--no-track', branch, start]))
    if (!(await createAt(hostRefOf(branch)))) await createAt(baseRefOf(tab.base))
    // A kept worktree, or another tab's, may have the branch checked out too.
    const checkOut = isReusable
      ? inside(['checkout', '--ignore-other-worktrees', branch, '--'])
      : root(['worktree', 'add', '--force', path, branch])
    await checkOut.catch(async (error) => {
      // Both also fail when only the post-checkout hook of the project does.
      const hasEnded = error instanceof ProgramError && error.exitCode !== undefined
      if (!hasEnded || (await findSandboxWorktree(tab))?.branch !== branch) throw error
      logger.warn('sandbox', 'propagate', `A hook failed in the sandbox worktree ${path}`, error.message)
    })
  }
  await fastForwardIfClean(inside, hostRefOf(branch))
}

/** Copies the host's branches into the sandbox, and fast-forwards the local ones that agents name in git commands. */
export async function followHost(tab: SandboxTab, base: WorkBase, ownBranch?: string): Promise<void> {
  const root = rootGitOf(tab)
  await fetchFromHost(root, base.isRemote)

  // git refuses when the branch is checked out or has commits of its own.
  const advance = (from: string, to: string) => succeeds(root(['fetch', '--no-tags', '.', `${from}:refs/heads/${to}`]))
  // Moved under the root clone, the branch would leave that clone's files behind, and its next commit undo newer ones.
  const isBaseCheckedOut = (await root(['branch', '--show-current'])).trim() === base.branch
  if (isBaseCheckedOut) await fastForwardIfClean(root, baseRefOf(base))
  else await advance(baseRefOf(base), base.branch)
  if (ownBranch) await advance(hostRefOf(ownBranch), ownBranch)
  if (!base.isRemote) await advance(hostRefOf('epic/*'), 'epic/*')
}

/** Removes the tab's worktree unless it holds something that the host lacks. Never fails. */
export async function cleanupSandboxWorktree(tab: SandboxTab): Promise<void> {
  try {
    const root = rootGitOf(tab)
    await fetchFromHost(root, false)
    // Without its worktree, nothing would tell the next sync which branch holds the tab's commits.
    if (await hasCommitsBeyond(gitInSandbox(tab.sandboxName, pathOf(tab)))) return
    // Without --force git refuses when files would be lost.
    await root(['worktree', 'remove', pathOf(tab)])
  } catch (error) {
    logger.debug('sandbox', 'cleanup', `Cleanup failed for tab ${tab.tabId}: ${errorMessageOf(error)}`)
  }
}

/** Throws when the sandbox does not answer, which must not be taken for a missing worktree. */
export async function findSandboxWorktree(tab: SandboxTab): Promise<{ path: string; branch: string } | undefined> {
  const listed = parseWorktreeOutput(await rootGitOf(tab)(['worktree', 'list', '--porcelain']))
  const found = listed.find(({ path }) => path.replaceAll('\\', '/') === pathOf(tab))
  return found && { path: pathOf(tab), branch: found.branch }
}

async function fetchFromHost(root: SandboxGit, withOrigin: boolean): Promise<void> {
  const refspecs = [`+refs/heads/*:${hostRefOf('*')}`]
  if (withOrigin) refspecs.push('+refs/remotes/origin/*:refs/remotes/origin/*', '^refs/remotes/origin/HEAD')
  await root(['fetch', '--quiet', '--prune', '--no-tags', SOURCE_MOUNT, ...refspecs], FETCH_TIMEOUT_MS)
}

async function fastForwardIfClean(worktree: SandboxGit, ref: string): Promise<void> {
  if (await isClean(worktree)) await succeeds(worktree(['merge', '--ff-only', '--no-overwrite-ignore', ref]))
}

/** Whether HEAD has commits that are neither on the host nor reachable from `others`. */
async function hasCommitsBeyond(worktree: SandboxGit, ...others: string[]): Promise<boolean> {
  return (await worktree(['rev-list', '-n', '1', 'HEAD', '--not', '--remotes', ...others, '--'])) !== ''
}

const isClean = async (worktree: SandboxGit) =>
  (await worktree(['status', '--porcelain', '--untracked-files=normal'])) === ''
const pathOf = ({ tabId }: SandboxTab) => `${WORKTREES}/${tabId}`
const rootGitOf = ({ sandboxName, repoRoot }: SandboxTab) => gitInSandbox(sandboxName, toSandboxPath(repoRoot))
