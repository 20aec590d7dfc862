import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { currentBranch } from '@main/core/git/refs'
import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import {
  addWorktree,
  findWorktree,
  forgetMissingWorktree,
  isValidGitWorktree,
  prepareWorktreePath,
  reattachWorktree,
  relinkWorktrees,
} from '../git/worktrees'
import { findProject } from '../records/repository-record'
import { findTab, type TabRow } from '../records/tab-record'
import { recordingNewBranch } from './made-branches'

/** A second repair at the same time would move the first one's new worktree aside. */
const inTurn = createTurns()

/** Brings back a tab's worktree that was deleted, or lost its repository. No file is deleted for it. */
export async function repairWorktree(connection: DatabaseConnection, path: string, tabId: string): Promise<void> {
  if (!path) return
  await inTurn(path, async () => {
    if (await isValidGitWorktree(path)) return
    const tab = findTab(connection, tabId)
    const repository = tab && findProject(connection, tab.repository_window_id)?.directory_path
    if (!repository) {
      return logger.warn('git', 'worktree', `Cannot repair worktree — repository not found (tabId=${tabId})`)
    }
    // The repair moves a folder at this path aside, which must never happen to the project or to an unrelated folder.
    const isOwnWorktree = tab.worktree_path && (await isSamePath(path, tab.worktree_path))
    if (!isOwnWorktree || (await isSamePath(path, repository))) return

    const branch = tab.base_branch
    logger.info('git', 'worktree', `Repairing deleted worktree (tabId=${tabId})`, { path, repository, branch })
    // This is enough for a project that was moved.
    await relinkWorktrees(repository, path)
    if (!(await isValidGitWorktree(path))) await recreateWorktree(connection, repository, path, tab)
  })
}

async function recreateWorktree(
  connection: DatabaseConnection,
  repository: string,
  targetPath: string,
  { id: tabId, base_branch: baseBranch }: TabRow,
) {
  // An agent that goes on with its session expects the branch that it was working on, with its commits.
  const lastBranch = (await findWorktree(repository, targetPath))?.branch
  await prepareWorktreePath(targetPath)
  await forgetMissingWorktree(repository, targetPath)
  for (const branch of new Set([lastBranch, baseBranch])) {
    if (!branch) continue
    try {
      await reattachWorktree(repository, { targetPath, branch })
      return logger.info('git', 'worktree', `Worktree repaired by reattaching branch (tabId=${tabId})`)
    } catch {
      // The branch may be gone too, as in a project that was cloned anew.
    }
  }
  const branch = baseBranch || `repair-${tabId.slice(0, 8)}`
  const startPoint = await currentBranch(repository)
  await recordingNewBranch(connection, { name: branch, directory: repository, worktree: targetPath }, () =>
    addWorktree(repository, { targetPath, branch, startPoint }),
  )
  logger.info('git', 'worktree', `Worktree repaired with new branch ${branch} (tabId=${tabId})`)
}

async function isSamePath(one: string, other: string): Promise<boolean> {
  return (await realPathOf(one)) === (await realPathOf(other))
}

const realPathOf = (path: string) => realpath(path).catch(() => resolve(path))
