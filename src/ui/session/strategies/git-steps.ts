import { GIT_LOCK_ATTEMPTS, isGitLocked, lockRetryDelay } from '@shared/git-lock'
import type { Issue } from '@shared/issues'
import type { StartupExecResult } from '@shared/startup'
import { explainMissingBase } from '@shared/work-base'
import { fail, report } from './steps'
import type { StartupStrategyContext } from './strategy'

/** Runs git, and again while another process holds the repository's lock. */
async function execWithLockRetry(context: StartupStrategyContext, args: string[]): Promise<StartupExecResult> {
  for (let attempt = 1; ; attempt++) {
    const result = await context.exec('git', args)
    if (result.exitCode === 0 || attempt === GIT_LOCK_ATTEMPTS || !isGitLocked(result.stderr)) return result
    const delayMs = lockRetryDelay(attempt)
    context.emitMessage(`Git locked, retrying in ${delayMs}ms… (attempt ${attempt + 1}/${GIT_LOCK_ATTEMPTS})`, 'info')
    await new Promise((resolve) => setTimeout(resolve, delayMs))
  }
}

export function detailsOf({ stdout, stderr }: StartupExecResult): string {
  return stderr.trim() || stdout.trim() || 'Unknown error'
}

/** Ends the strategy because of a git command. The start is tried again later when git was only slow or locked. */
export function failGit(context: StartupStrategyContext, failure: string, result: StartupExecResult): never {
  return fail(context, `${failure}: ${detailsOf(result)}`, { isTemporary: isTemporary(result) })
}

const isTemporary = ({ hasTimedOut, stderr }: StartupExecResult) => hasTimedOut || isGitLocked(stderr)

/** Empty for a detached HEAD. */
export async function readCurrentBranch(context: StartupStrategyContext): Promise<string> {
  const current = await context.exec('git', ['branch', '--show-current'])
  return current.exitCode === 0 ? current.stdout.trim() : failGit(context, 'Failed to detect current branch', current)
}

/** The state of a branch that pull requests are made from and merged into: on origin, or the local one. */
export function publishedRef({ base }: StartupStrategyContext, branch: string): string {
  return base.isRemote ? `origin/${branch}` : branch
}

interface SyncWording {
  mergeFailure?: string
  /** Whether the agent is told how to get out of a merge conflict. */
  explainsConflict?: boolean
  showSender?: boolean
}

/**
 * Fetches from origin, unless the base is a local branch. When that fails, the chat says so and the work goes on from what
 * was fetched last. Answers whether what is known is up to date.
 */
export async function fetchOrigin(context: StartupStrategyContext): Promise<boolean> {
  if (!context.base.isRemote) return true
  report(context, 'Fetching from origin…')
  const fetched = await execWithLockRetry(context, ['fetch', 'origin'])
  if (fetched.exitCode === 0) return true
  const text = `Could not fetch from origin, so this goes on from what was fetched last: ${detailsOf(fetched)}`
  context.emitMessage(text, 'warn', false)
  return false
}

/** Merges the latest base into the branch that is checked out. Answers whether the base is up to date. */
export async function syncWithBase(context: StartupStrategyContext, wording: SyncWording = {}): Promise<boolean> {
  const { mergeFailure = 'Failed to sync worktree', explainsConflict = true, showSender } = wording
  const { ref, branch } = context.base
  const isLatest = await fetchOrigin(context)
  const merge = await execWithLockRetry(context, ['merge', ref, '--no-edit'])
  if (merge.exitCode === 0) return isLatest
  if (merge.stderr.includes('not something we can merge')) fail(context, explainMissingBase(context.base))

  const isConflict = /CONFLICT|Automatic merge failed/.test(`${merge.stdout}\n${merge.stderr}`)
  const instructions = [
    `The worktree sync failed due to a merge conflict with ${ref}. The repository is currently in a mid-merge state.`,
    'First run `git merge --abort` to restore the worktree to a clean state.',
    `Then inform the user that the worktree has conflicts with ${branch} that need manual resolution before work can continue. Ask them to resolve the conflicts on the agent branch and relaunch this session.`,
    `Raw git output: ${detailsOf(merge)}`,
  ]
  const forAgent = explainsConflict && isConflict ? instructions.join('\n') : undefined
  return fail(context, `${mergeFailure}: ${detailsOf(merge)}`, { forAgent, showSender })
}

type Checkout = { kind: 'done' } | { kind: 'collision' | 'failed'; details: string; isTemporary?: boolean }

/** Checks out a new branch for an issue, beginning at `from`. The worktree may still be on the branch of an earlier issue. */
export async function createBranch(
  context: StartupStrategyContext,
  { provider }: Issue,
  { branch, from }: { branch: string; from: string },
): Promise<Checkout> {
  // A colleague's local tracker can have an issue with the same number and title. The agent would push to their branch. With
  // any other tracker, such a branch holds an earlier attempt at this issue, which the agent merges when it pushes.
  if (provider === 'local') {
    const listed = await context.exec('git', ['branch', '--no-column', '--remotes', '--list', `origin/${branch}`])
    if (listed.exitCode !== 0) return failedCheckout(listed)
    if (listed.stdout.trim()) return { kind: 'collision', details: `'${branch}' exists at origin` }
  }
  // With tracking, the agent's `git pull` and `git push` would go to the branch that it began at.
  return checkOut(context, ['--no-track', '-b', branch, from])
}

/** Checks out `branch` at the published state of `source`, moving it there when it exists. */
export async function checkOutCopy(context: StartupStrategyContext, branch: string, source: string): Promise<Checkout> {
  // The name comes from the pull request, and git would read it as an option.
  if (source.startsWith('-')) return { kind: 'failed', details: `Not a branch name: "${source}"` }

  // Some versions of git let `checkout -B` move a branch that another worktree has checked out.
  const listed = await context.exec('git', ['branch', '--no-color', '--no-column', '--list', branch])
  if (listed.exitCode !== 0) return failedCheckout(listed)
  if (listed.stdout.startsWith('+')) return { kind: 'collision', details: `'${branch}' is used by another worktree` }

  const from = publishedRef(context, source)
  // `-B` would write back the commit that it has read, over a merge that lands at the same moment.
  if (from === branch) return checkOut(context, [branch])
  if (listed.stdout.trim()) await context.keepBranchTip(branch)
  return checkOut(context, ['-B', branch, from])
}

async function checkOut(context: StartupStrategyContext, args: string[]): Promise<Checkout> {
  const result = await execWithLockRetry(context, ['checkout', ...args, '--'])
  if (result.exitCode === 0) return { kind: 'done' }
  const isCollision = /is already (used by worktree|checked out)|already exists/.test(result.stderr)
  return isCollision ? { kind: 'collision', details: detailsOf(result) } : failedCheckout(result)
}

function failedCheckout(result: StartupExecResult): Checkout {
  return { kind: 'failed', details: detailsOf(result), isTemporary: isTemporary(result) }
}

interface BranchAttempt {
  branch: string
  checkOut(branch: string): Promise<Checkout>
  /** The second name, before its random suffix. Defaults to `branch`. */
  fallback?: string
  notice: string
  failure: string
}

/** Tries a second name when the first is taken, and returns the one that is checked out. */
export async function checkOutFreeBranch(context: StartupStrategyContext, attempt: BranchAttempt): Promise<string> {
  let { branch } = attempt
  let outcome = await attempt.checkOut(branch)
  if (outcome.kind === 'collision') {
    branch = `${attempt.fallback ?? branch}-${randomHexSuffix()}`
    report(context, `${attempt.notice} — retrying as \`${branch}\`…`)
    outcome = await attempt.checkOut(branch)
  }
  if (outcome.kind !== 'done') {
    fail(context, `${attempt.failure}: ${outcome.details}`, { isTemporary: outcome.isTemporary })
  }
  return branch
}

interface ReviewCheckout {
  head: string
  branch: string
  fallback?: string
  /** The commit that is reviewed, if it is known. */
  commit?: string
}

/** Checks out the latest state of a pull request's branch `head` under the name `branch`, or else `fallback`. */
export async function checkOutForReview(
  context: StartupStrategyContext,
  { head, branch, fallback, commit }: ReviewCheckout,
): Promise<string> {
  if (!(await fetchOrigin(context))) await requireFetched(context, head, commit)
  report(context, `Checking out \`${branch}\`…`)
  return checkOutFreeBranch(context, {
    branch,
    fallback,
    checkOut: (name) => checkOutCopy(context, name, head),
    notice: 'Branch collision detected',
    failure: 'Failed to checkout PR branch',
  })
}

/** For when origin cannot be reached: a start that needs a branch, or its commit, waits until it can. */
export async function requireFetched(context: StartupStrategyContext, branch: string, commit = ''): Promise<void> {
  const listing = ['--remotes', '--format=%(objectname)', '--list', `origin/${branch}`]
  const known = (await context.exec('git', ['branch', ...listing])).stdout.trim()
  if (known !== '' && known.startsWith(commit)) return
  fail(context, `The latest commits of \`${branch}\` have not been fetched yet.`, { isTemporary: true })
}

export async function verifyBranch(context: StartupStrategyContext, expected: string): Promise<void> {
  const actual = await readCurrentBranch(context)
  if (actual !== expected) {
    fail(context, `Branch verification failed. Expected '${expected}', got '${actual}'.`, { showSender: true })
  }
}

function randomHexSuffix(): string {
  const [value = 0] = crypto.getRandomValues(new Uint16Array(1))
  return value.toString(16).padStart(4, '0')
}
