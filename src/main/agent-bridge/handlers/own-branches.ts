import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { git } from '@main/core/git/git'
import { addAgentBranch, findTab, isAgentBranch } from '@main/projects'
import { parseEpicBranch } from '@shared/epic-branch'
import type { InternalNeeds } from './internal-method'

/**
 * Whether an agent may change a branch without asking: one that Ivra or an agent has made, an epic's, its tab's own, or the
 * one with the work on its issue. A colleague may have begun both the epic and the issue.
 */
export async function isOwnBranch(
  { connection, providers }: Pick<InternalNeeds, 'connection' | 'providers'>,
  tabId: string | undefined,
  branch: string,
): Promise<boolean> {
  if (parseEpicBranch(branch).isEpicSubtaskPr) return true
  const tab = findTab(connection, tabId ?? '')
  if (!tab) return false
  const { repository_window_id: projectId, base_branch, worktree_path, dispatched_issue_number } = tab
  if (base_branch === branch || isAgentBranch(connection, projectId, branch)) return true
  if (worktree_path && (await wasPublishedFrom(worktree_path, branch))) {
    addAgentBranch(connection, projectId, branch)
    return true
  }
  const issue = Number(dispatched_issue_number)
  return issue > 0 && providers.withSourceControl({ tab_id: tabId }, (_, prs) => prs.isBranchOf(issue, branch))
}

/** Agents also create branches on origin with `git push`, after they have checked them out in their worktree. */
async function wasPublishedFrom(worktree: string, branch: string): Promise<boolean> {
  async function readLog(ref: string): Promise<string[]> {
    const { stdout } = await git(worktree, ['rev-parse', '--git-path', `logs/${ref}`])
    const log = await readFile(resolve(worktree, stdout.trim()), 'utf8').catch(() => '')
    return log.split('\n')
  }
  /** In seconds since 1970. */
  const timeOf = (entry = '') => Number(/ (\d+) \S+\t/.exec(entry)?.[1])
  const [creation = ''] = await readLog(`refs/remotes/origin/${branch}`)
  // Fetched branches, and those that were there before, begin otherwise.
  if (!/^0+ .*\tupdate by push$/.test(creation)) return false
  const checkout = (await readLog('HEAD')).find((entry) => entry.endsWith(` to ${branch}`))
  return timeOf(checkout) <= timeOf(creation)
}
