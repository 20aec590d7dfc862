import { assertBranchName } from '@main/core/git/branch-name'
import { git } from '@main/core/git/git'
import { findBranchTip } from '@main/core/git/refs'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { listWorktrees } from '@main/core/git/worktree-list'
import { assertStillWanted } from '@main/core/still-wanted'
import { errorMessageOf } from '@shared/error-message'
import { ProgramError, succeeds } from '../run-isolation-program'
import { findSandboxWorktree, type SandboxTab } from './sandbox-worktree'
import { gitInSandbox, remoteNameOf, type SandboxGit, toSandboxPath } from './sbx'

const SANDBOX_TIMEOUT_MS = 15_000
/** For commands that read or write all files, or run the project's hooks. */
const LONG_TIMEOUT_MS = 10 * 60_000
/** The files come from the sandbox, and a project may keep its hooks among them. */
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null']

export interface SandboxSync {
  tabId: string
  /** On the host. */
  worktreePath: string
  /** Made in the sandbox first, at the commit that is checked out there. */
  branchName?: string
  /** With it, everything uncommitted in the sandbox is committed first. */
  commitMessage?: string
  /** A branch that is brought over too when the sandbox has it, without being checked out. */
  otherBranch?: string
  /** Called before a branch of the host is created or moved, unless the tab's worktree has it checked out. */
  beforeMove?(branch: string, isNew: boolean): Promise<void>
}

const notRunning = (reason: string) => `Sandbox is not running — start it and retry. (${reason})`
const divergent = (reason: string) => `Divergent histories — resolve manually. (${reason})`

/** Brings the branch on which a tab works in the sandbox into its host worktree. "skipped": it has no worktree there. */
export async function bringWorkToHost(tab: SandboxTab, sync: SandboxSync): Promise<'done' | 'skipped'> {
  const { worktreePath, branchName, commitMessage, otherBranch } = sync
  const directory = await step(notRunning, () => findTabDirectory(tab, worktreePath))
  if (!directory) return 'skipped'
  const inside: SandboxGit = (args, timeout = SANDBOX_TIMEOUT_MS) =>
    gitInSandbox(tab.sandboxName, directory)(args, timeout)

  if (branchName) await step(failedTo('create branch in sandbox'), () => switchToBranch(inside, branchName))
  if (commitMessage) {
    await step(failedTo('stage files in sandbox'), () => inside(['add', '-A'], LONG_TIMEOUT_MS))
    await step(failedTo('commit in sandbox'), () => commit(inside, commitMessage))
  }
  const branch = branchName ?? (await step(notRunning, () => currentBranch(inside)))
  const tip = await fetchBranch(tab, worktreePath, branch)
  assertStillWanted()
  await checkOutOnHost(sync, branch, tip)

  if (otherBranch && otherBranch !== branch && (await hasBranch(inside, otherBranch))) {
    const commitId = await fetchBranch(tab, worktreePath, otherBranch)
    await advanceOnHost(sync, otherBranch, commitId)
  }
  return 'done'
}

/** Finds the sandbox directory for a host worktree's agent. The root clone stands only for the project itself. */
export async function findTabDirectory(tab: SandboxTab, worktreePath: string): Promise<string | undefined> {
  return worktreePath === tab.repoRoot ? toSandboxPath(tab.repoRoot) : (await findSandboxWorktree(tab))?.path
}

async function switchToBranch(inside: SandboxGit, branch: string): Promise<void> {
  await assertBranchName(branch)
  const wouldLoseCommits =
    (await hasBranch(inside, branch)) && (await inside(['rev-list', '-n', '1', `HEAD..refs/heads/${branch}`, '--']))
  if (wouldLoseCommits) throw new Error(`"${branch}" exists and has other commits`)
  // A failing hook would fail it, and none is needed, since the files stay as they are.
  await inside([...WITHOUT_HOOKS, 'checkout', '-B', branch], LONG_TIMEOUT_MS)
}

async function commit(inside: SandboxGit, message: string): Promise<void> {
  try {
    await inside(['commit', '-m', message], LONG_TIMEOUT_MS)
  } catch (error) {
    const output = error instanceof ProgramError ? error.output.stdout + error.output.stderr : ''
    if (!output.includes('nothing to commit')) throw error
  }
}

async function currentBranch(inside: SandboxGit): Promise<string> {
  const branch = (await inside(['branch', '--show-current'])).trim()
  if (!branch) throw new Error('Sandbox returned empty branch name')
  return branch
}

const hasBranch = async (inside: SandboxGit, branch: string) =>
  (await inside(['for-each-ref', '--format=%(refname)', `refs/heads/${branch}`])).trim() === `refs/heads/${branch}`

/** Gives the id of the branch's last commit in the sandbox. */
function fetchBranch({ sandboxName }: SandboxTab, worktree: string, branch: string): Promise<string> {
  return step(failedTo('fetch from sandbox remote'), async () => {
    // The name comes from the sandbox, and "+main:refs/heads/release" would overwrite a branch of the host.
    await assertBranchName(branch)
    const fetch = ['fetch', '--no-tags', remoteNameOf(sandboxName), `refs/heads/${branch}`]
    await gitWithRetry(worktree, fetch, { timeout: LONG_TIMEOUT_MS })
    return (await git(worktree, ['rev-parse', '--verify', 'FETCH_HEAD^{commit}'])).stdout.trim()
  })
}

async function checkOutOnHost(sync: SandboxSync, branch: string, commitId: string): Promise<void> {
  const worktree = sync.worktreePath
  const onHost = (args: string[]) => gitWithRetry(worktree, [...WITHOUT_HOOKS, ...args])
  if ((await git(worktree, ['branch', '--show-current'])).stdout.trim() === branch) {
    await step(divergent, () => onHost(['merge', '--ff-only', commitId]))
    return
  }
  await prepareMove(sync, branch, commitId)
  await step(failedTo('checkout sandbox branch'), () => onHost(['checkout', '-B', branch, commitId]))
}

async function advanceOnHost(sync: SandboxSync, branch: string, commitId: string): Promise<void> {
  const worktree = sync.worktreePath
  if (await isAncestor(worktree, commitId, `refs/heads/${branch}`)) return
  await prepareMove(sync, branch, commitId)
  await step(divergent, () => gitWithRetry(worktree, ['branch', '--force', '--no-track', branch, commitId]))
}

async function prepareMove({ worktreePath, beforeMove }: SandboxSync, branch: string, commitId: string): Promise<void> {
  await step(divergent, () => assertMovable(worktreePath, branch, commitId))
  const tip = await findBranchTip(worktreePath, branch)
  if (tip !== commitId) await beforeMove?.(branch, !tip)
}

/** `git checkout -B` would move the branch in both cases. */
async function assertMovable(worktree: string, branch: string, commitId: string): Promise<void> {
  const holder = (await listWorktrees(worktree)).find((other) => other.branch === branch)
  if (holder) throw new Error(`"${branch}" is checked out in ${holder.path}`)
  const tip = await findBranchTip(worktree, branch)
  if (tip && !(await isAncestor(worktree, tip, commitId))) {
    throw new Error(`"${branch}" has commits on the host that the sandbox lacks`)
  }
}

const isAncestor = (worktree: string, ancestor: string, descendant: string) =>
  succeeds(git(worktree, ['merge-base', '--is-ancestor', ancestor, descendant]))

const failedTo = (action: string) => (reason: string) => `Failed to ${action}: ${reason}`

async function step<Result>(describe: (reason: string) => string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    throw new Error(describe(errorMessageOf(error)), { cause: error })
  }
}
