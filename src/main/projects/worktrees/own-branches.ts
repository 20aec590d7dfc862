import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { findTip } from '@main/core/git/refs'
import { logger } from '@main/core/logging/logger'
import { type IssuePullRequests, issueNamedBy, type Providers } from '@main/integrations'
import { parseEpicBranch } from '@shared/epic-branch'
import type { WorkBase } from '@shared/work-base'
import { findTab, type TabRow } from '../records/tab-record'
import type { ResolveWorkBase } from '../remotes/work-base'
import { addAgentBranch, isAgentBranch } from './made-branches'

interface IssueNeeds {
  providers: Pick<Providers, 'withSourceControl'>
}

interface Needs {
  connection: DatabaseConnection
  providers: Pick<Providers, 'readIssueNaming' | 'withSourceControl'>
  resolveWorkBase: ResolveWorkBase
}

/**
 * Whether an agent may change a branch without asking: one that was made for agents, or the branch of its issue's pull
 * request, which a colleague may have begun.
 */
export async function isOwnBranch(needs: Needs, tabId: string | undefined, branch: string): Promise<boolean> {
  if (await isMadeForAgents(needs, tabId, branch)) return true
  const tab = findTab(needs.connection, tabId ?? '')
  return tab !== undefined && askAboutIssue(needs, tab, (prs, issue) => prs.mayChangeBranch(issue, branch))
}

/** Whether the pull request of the tab's issue is from this branch, whoever has made it. */
export const isBranchOfIssue = (needs: IssueNeeds, tab: TabRow, branch: string): Promise<boolean> =>
  askAboutIssue(needs, tab, (prs, issue) => prs.isBranchOf(issue, branch))

/** Lets every agent that works on the tab's issue change the branch of the issue's pull request. Never fails. */
export async function allowBranchOfIssue({ providers }: IssueNeeds, tab: TabRow, branch: string): Promise<void> {
  const issue = Number(tab.dispatched_issue_number)
  await providers
    .withSourceControl({ tab_id: tab.id }, (_, prs) => prs.allowBranch(issue, branch))
    .catch((error) =>
      logger.warn('scm', 'own-branches', `Could not store that agents may change ${branch}`, `${error}`),
    )
}

async function askAboutIssue(
  { providers }: IssueNeeds,
  tab: TabRow,
  ask: (pullRequests: IssuePullRequests, issue: number) => Promise<boolean>,
): Promise<boolean> {
  const issue = Number(tab.dispatched_issue_number)
  if (!issue) return false
  // A push needs no API of the host. When it does not answer, the user decides.
  return providers.withSourceControl({ tab_id: tab.id }, (_, prs) => ask(prs, issue)).catch(() => false)
}

/** Whether a branch is an epic's or the tab's own, is named after the tab's issue, or was made by Ivra or an agent. */
export async function isMadeForAgents(
  { connection, providers, resolveWorkBase }: Needs,
  tabId: string | undefined,
  branch: string,
): Promise<boolean> {
  if (parseEpicBranch(branch).isEpicSubtaskPr) return true
  const tab = findTab(connection, tabId ?? '')
  if (!tab) return false
  const { repository_window_id: projectId, base_branch, worktree_path, dispatched_issue_number } = tab
  if (base_branch === branch || isAgentBranch(connection, projectId, branch)) return true
  if (worktree_path && (await wasCreatedIn(worktree_path, branch, await resolveWorkBase(worktree_path)))) {
    addAgentBranch(connection, projectId, branch)
    return true
  }
  const naming = await providers.readIssueNaming({ worktreePath: worktree_path ?? '', tabId }, 'local')
  return `${issueNamedBy({ head: branch, body: '' }, naming)}` === dispatched_issue_number
}

/** Agents also create branches with git itself: in their worktree, and on origin when there is one. */
async function wasCreatedIn(worktree: string, branch: string, { isRemote }: WorkBase): Promise<boolean> {
  const published = `refs/remotes/origin/${branch}`
  // A project can also have an origin whose pull requests Ivra does not use.
  const isPublished = isRemote || (await findTip(worktree, published)) !== undefined
  const ref = isPublished ? published : `refs/heads/${branch}`
  const logs = [`logs/${ref}`, 'logs/HEAD'].flatMap((log) => ['--git-path', log])
  const paths = (await git(worktree, ['rev-parse', ...logs])).stdout.trimEnd().split('\n')
  const [changes = '', moves = ''] = await Promise.all(
    paths.map((path) => readFile(resolve(worktree, path), 'utf8').catch(() => '')),
  )
  // Fetched branches, and those that were there before, begin otherwise.
  const creation = /^0+ .* (\d+) \S+\t(update by push|branch: Created from .*)\n/.exec(changes)
  const checkout = moves.split('\n').find((entry) => entry.endsWith(` to ${branch}`))
  return Number(/ (\d+) \S+\t/.exec(checkout ?? '')?.[1]) <= Number(creation?.[1])
}
