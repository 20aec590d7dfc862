import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { logger } from '@main/core/logging/logger'
import { LocalSourceControl, listStoredPrBranches } from '@main/integrations'
import { fullRefOf } from '@shared/work-base'
import { awaitsMerge, holdsUnmergedCommits } from '../git/keep-work'
import { resolveTrackerDefaults } from '../records/load-workflow'
import { projectOf, type ResolveWorkBase } from '../remotes/work-base'

export interface BranchNeeds {
  connection: DatabaseConnection
  resolveWorkBase: ResolveWorkBase
}

/** A tab's own branch. Its random part makes it unique. */
const TAB_BRANCH = /\/ivra-\d{14}-[0-9a-f]{6}$/
/** A branch made by a session or by "Create PR". It is named after an issue, or after the pull request under review. */
const TASK_BRANCH = /^(task\/)?[A-Za-z]\w*-\d+(-|$)|-pr-\d+(-[0-9a-f]+)?$/

/** The branches that Ivra made in a worktree, as far as they still exist. git forgets them with the worktree. */
export async function listMadeBranches(worktree: string): Promise<string[]> {
  const [listed, log] = await Promise.all([
    git(worktree, ['for-each-ref', '--format=%(HEAD)%(refname:lstrip=2)', 'refs/heads']),
    git(worktree, ['reflog', 'show', '--date=unix', '--format=%gd %gs', 'HEAD', '--']),
  ])
  const branches = new Set(listed.stdout.split('\n').map((line) => line.slice(1)))
  const current = /^\*(.+)$/m.exec(listed.stdout)?.[1] ?? ''
  const checkouts = Array.from(log.stdout.matchAll(/\{(\d+)\} checkout: moving from (\S+) to (\S+)$/gm))
  const seen = [current, ...checkouts.flatMap(([, , from = '', to = '']) => [from, to])]

  const made = new Set(seen.filter((name) => branches.has(name) && TAB_BRANCH.test(name)))
  for (const [, time = '', , name = ''] of checkouts) {
    if (made.has(name) || !branches.has(name) || !TASK_BRANCH.test(name)) continue
    // The user may have a branch with such a name, and may have checked it out here.
    if (await wasCreatedAt(worktree, name, time)) made.add(name)
  }
  return [...made]
}

/** Whether a branch was created in the second in which it was checked out here. */
async function wasCreatedAt(repository: string, branch: string, time: string): Promise<boolean> {
  const show = ['reflog', 'show', '--date=unix', '--format=%gd %gs', `refs/heads/${branch}`, '--']
  const { stdout } = await git(repository, show, { allow: [0, 128] })
  return stdout.trimEnd().split('\n').at(-1)?.includes(`{${time}} branch: Created from`) ?? false
}

/** Deletes the branches that an agent's earlier tasks left, as far as nothing gets lost. Failures are only logged. */
export async function clearFinishedBranches(needs: BranchNeeds, worktree: string): Promise<void> {
  try {
    await deleteFinishedBranches(needs, worktree, await listMadeBranches(worktree))
  } catch (error) {
    logger.warn('git', 'branches', `Could not tidy up the branches of ${worktree}`, `${error}`)
  }
}

/** Deletes those of `branches` that no tab or open pull request needs and whose commits exist elsewhere. */
export async function deleteFinishedBranches(
  { connection, resolveWorkBase }: BranchNeeds,
  directory: string,
  branches: string[],
): Promise<void> {
  if (branches.length === 0) return
  const { id = '', directory_path: repository } = await projectOf(connection, directory)
  const base = fullRefOf(await resolveWorkBase(repository))
  const openPrs = await new LocalSourceControl(connection, id, repository).listPrs({ state: 'open' })
  const tabs = connection.queryAll<{ base_branch: string }>('SELECT base_branch FROM repository_window_tab')
  const needed = new Set([...openPrs.map(({ head }) => head), ...tabs.map((tab) => tab.base_branch)])
  // Earlier versions did not store their pull requests. Those for local issues are only found while the branch is here.
  const isFoundByBranch = (await resolveTrackerDefaults(repository))?.provider === 'local'
  const stored = listStoredPrBranches(connection, id)

  for (const branch of branches) {
    if (isFoundByBranch && !stored.has(branch) && (await awaitsMerge(repository, branch, base))) continue
    if (needed.has(branch) || (await holdsUnmergedCommits(repository, branch, base))) continue
    // git refuses while a worktree has it checked out.
    const { code } = await git(repository, ['branch', '--delete', '--force', '--', branch], { allow: [0, 1] })
    if (code === 0) logger.info('git', 'branches', `Deleted ${branch}, whose commits are merged or saved`)
  }
}
