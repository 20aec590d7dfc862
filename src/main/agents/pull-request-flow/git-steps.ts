import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { GitError } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { findBranchTip, findTip } from '@main/core/git/refs'
import { logger } from '@main/core/logging/logger'
import { type GitLogin, withGitAuth } from '@main/integrations'
import { recordingNewBranch, stageWork } from '@main/projects'
import { type Flow, runStep } from './flow-step'
import { refuseUnpublishedRepositories } from './inner-repositories'
import { runGit } from './run-git'

const BRANCH_NAME_TRIES = 3
const BRANCH_COLLISION = /is already used by worktree|already exists/

/** Answers the branch that is checked out now: `name`, or `name` with a suffix when another worktree or origin has it. */
export async function checkoutOrCreateBranch(flow: Flow, name: string): Promise<string> {
  if (await findBranchTip(flow.worktreePath, name)) {
    try {
      await runGit(flow, ['checkout', name, '--'])
      return name
    } catch {
      // Another worktree may have it checked out.
    }
  }
  for (let attempt = 1; ; attempt++) {
    const candidate = attempt === 1 ? name : `${name}-${randomBytes(2).toString('hex')}`
    // A colleague's local tracker can have an issue with the same number and title.
    if (await findTip(flow.worktreePath, `refs/remotes/origin/${candidate}`)) continue
    try {
      await recordingNewBranch(flow.connection, { name: candidate, directory: flow.worktreePath }, () =>
        runGit(flow, ['checkout', '-b', candidate]),
      )
      return candidate
    } catch (error) {
      if (attempt === BRANCH_NAME_TRIES || !(error instanceof GitError && BRANCH_COLLISION.test(error.result.stderr)))
        throw error
    }
  }
}

/** During a rebase only some of the branch's commits are checked out, and the pull request would lack the others. */
export async function refuseDuringRebase({ worktreePath }: Flow): Promise<void> {
  for (const folder of ['rebase-merge', 'rebase-apply']) {
    if (existsSync(await gitPathOf(worktreePath, folder))) {
      throw new Error('A rebase is under way in this worktree. Finish it, or ask the agent to, and try again')
    }
  }
}

export async function stageAll(flow: Flow): Promise<void> {
  await runStep(flow, 'stage', async (): Promise<undefined> => {
    const conflicts = await findUnresolvedConflicts(flow)
    if (conflicts.length > 0) throw new Error(`Resolve the merge conflicts in ${conflicts.join(', ')} first`)
    await refuseUnpublishedRepositories(flow)
    await stageWork(flow.worktreePath)
  })
}

/** The unmerged files that still have conflict markers. `git add` would take them for resolved. */
async function findUnresolvedConflicts(flow: Flow): Promise<string[]> {
  const list = async (...args: string[]) =>
    (await runGit(flow, args, { allow: [0, 1] })).stdout.split('\0').filter(Boolean)
  const unmerged = await list('diff', '--name-only', '--diff-filter=U', '-z')
  if (unmerged.length === 0) return []
  const search = ['grep', '--no-color', '--basic-regexp', '-lz', '-e', '^<<<<<<< ']
  return list('--literal-pathspecs', ...search, '--', ...unmerged)
}

/** False when there was nothing to commit. */
export async function commitStaged(flow: Flow, message: string): Promise<boolean> {
  const { code } = await runGit(flow, ['diff', '--cached', '--quiet'], { allow: [0, 1] })
  // A merge whose conflicts were all resolved in favour of this branch stages nothing, but still needs its commit.
  const merge = await runGit(flow, ['rev-parse', '--quiet', '--verify', 'MERGE_HEAD'], { allow: [0, 1] })
  if (code === 0 && merge.code !== 0) return false
  await runGit(flow, ['commit', '-m', message]).catch((error) => {
    throw withPackagesAdvice(flow, error)
  })
  return true
}

/** What shells, Node.js and package managers print for a missing program or file. "remote: " marks the server's hooks. */
const MISSING = /^(?!remote: ).*(not found\.?$|No such file|ENOENT|Cannot find (module|package)|missing packages)/m

/** A new worktree has no packages, which hooks often need. git exits with 1 when a hook has failed. */
function withPackagesAdvice({ worktreePath }: Flow, error: unknown): unknown {
  const has = (name: string) => existsSync(join(worktreePath, name))
  const mayBeOfHook = error instanceof GitError && error.result.code === 1 && MISSING.test(error.message)
  if (!mayBeOfHook || !has('package.json') || has('node_modules')) return error
  const advice = "The hook may need the project's packages. Ask the agent to install them, then retry."
  return new Error(`${error.message}\n${advice}`, { cause: error })
}

/** Only the push gets the token: a commit runs the repository's hooks, which have no use for it. */
export async function push(flow: Flow, login: GitLogin | undefined, args: string[]): Promise<void> {
  logger.debug('pr-flow', 'push', login ? `Pushing with the token for ${login.origin}` : 'Pushing without a token')
  await withGitAuth(login, async (env) => {
    try {
      await runGit(flow, ['push', ...args], { env })
    } catch (cause) {
      if (!(cause instanceof GitError && cause.result.stderr.includes('[rejected]'))) {
        throw withPackagesAdvice(flow, cause)
      }
      // The agent may have no login to fetch them with.
      await runGit(flow, ['fetch', 'origin'], { env })
      const advice = 'They are fetched now: ask the agent to merge them from origin, then retry.'
      throw new Error(`Somebody else has pushed commits to this branch. ${advice}`, { cause })
    }
  })
}
