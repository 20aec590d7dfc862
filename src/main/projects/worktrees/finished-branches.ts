import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { logger } from '@main/core/logging/logger'
import { LocalSourceControl, listStoredPrBranches } from '@main/integrations'
import { fullRefOf } from '@shared/work-base'
import { awaitsMerge, holdsUnmergedCommits } from '../git/keep-work'
import { resolveTrackerDefaults } from '../records/load-workflow'
import { projectOf, type ResolveWorkBase } from '../remotes/work-base'
import { forgetMadeBranch, listMadeBranches } from './made-branches'

export interface BranchNeeds {
  connection: DatabaseConnection
  resolveWorkBase: ResolveWorkBase
}

/**
 * Deletes the branches that Ivra made for a worktree's earlier tasks, as far as nothing gets lost. Given the project's own
 * directory, those of closed tabs: an agent's start does not wait for them. Failures are only logged.
 */
export async function clearFinishedBranches(needs: BranchNeeds, directory: string): Promise<void> {
  try {
    await deleteFinishedBranches(needs, directory)
  } catch (error) {
    logger.warn('git', 'branches', `Could not tidy up the branches of ${directory}`, `${error}`)
  }
}

/** Deletes the branches that no tab or open pull request needs and whose commits exist elsewhere. */
async function deleteFinishedBranches({ connection, resolveWorkBase }: BranchNeeds, directory: string): Promise<void> {
  const { id, directory_path: repository } = await projectOf(connection, directory)
  if (!id) return
  const stored = listStoredPrBranches(connection, id)
  // An epic's branch is made by the agent that plans it, and recorded with its pull request.
  const epics = [...stored].filter(isEpicBranch)
  const worktree = directory === repository ? undefined : directory
  const made = new Set([...listMadeBranches(connection, id, worktree), ...epics])
  if (made.size === 0) return

  const [existing, theirs] = await Promise.all([listBranches(repository), listBranchesOfUser(repository)])
  const base = fullRefOf(await resolveWorkBase(repository))
  const localPrs = new LocalSourceControl(connection, id, repository)
  const openPrs = await localPrs.listPrs({ state: 'open' })
  const tabs = connection.queryAll<{ base_branch: string }>('SELECT base_branch FROM repository_window_tab')
  const needed = new Set([...openPrs.flatMap((pr) => [pr.head, pr.base]), ...tabs.map((tab) => tab.base_branch)])
  // For a local issue, a pull request that Ivra has not opened is only found while its branch is here.
  const isFoundByBranch = (await resolveTrackerDefaults(repository))?.provider === 'local'
  // Agents start from an epic's branch until the epic is merged.
  const isNeededUntilMerge = (branch: string) => isEpicBranch(branch) || (isFoundByBranch && !stored.has(branch))

  for (const branch of made) {
    const tip = existing.get(branch)
    if (!tip || theirs.has(branch)) {
      forgetMadeBranch(connection, id, branch)
      continue
    }
    if (needed.has(branch) || (isNeededUntilMerge(branch) && (await awaitsMerge(repository, branch, base)))) continue
    const isMerged = await localPrs.hasMerged(tip, base)
    if (!isMerged && (await holdsUnmergedCommits(repository, branch, base))) continue
    // git refuses while a worktree has it checked out.
    const { code } = await git(repository, ['branch', '--delete', '--force', '--', branch], { allow: [0, 1] })
    if (code !== 0) continue
    forgetMadeBranch(connection, id, branch)
    logger.info('git', 'branches', `Deleted ${branch}, whose commits are merged or saved`)
  }
}

const isEpicBranch = (branch: string) => branch.startsWith('epic/')

/** The last commit of each branch. */
async function listBranches(repository: string): Promise<Map<string, string>> {
  const { stdout } = await git(repository, ['for-each-ref', '--format=%(refname:lstrip=2) %(objectname)', 'refs/heads'])
  return new Map(Array.from(stdout.matchAll(/^(\S+) (\w+)$/gm), ([, branch = '', tip = '']) => [branch, tip]))
}

/** Whoever has checked out a branch in the project's own folder may go on working with it. */
async function listBranchesOfUser(repository: string): Promise<Set<string>> {
  const { stdout } = await git(repository, ['reflog', 'show', '--format=%gs', 'HEAD', '--'], { allow: [0, 128] })
  return new Set(Array.from(stdout.matchAll(/^checkout: moving from \S+ to (\S+)$/gm), ([, branch = '']) => branch))
}
