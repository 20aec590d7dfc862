import { assertDiffSize } from '@main/core/git/diff-limit'
import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { TrackerParams } from '@shared/issues'
import { MOST_DIFF_CHARACTERS, type PullRequestParams } from '@shared/pull-requests'
import type { WindowBridge } from '@shared/window-bridge/members'
import type { SourceControlProvider } from '../contracts/source-control'
import type { IssuePullRequests } from '../issue-pull-requests/issue-pull-requests'
import type { Providers } from '../providers/bootstrap-providers'
import { compareBranch, compareWorktree } from './compare-worktree'

export interface PullRequestRequestNeeds {
  endpoint: Pick<WindowEndpoint, 'broadcast'>
  /** For the usage reports. */
  countMergedPr(tabId: string): void
  providers: Pick<Providers, 'withSourceControl' | 'withWorktreeScm'>
}

export type PullRequestRequests =
  'findPrForIssue' | 'getPrDetails' | 'getPrDiff' | 'mergePr' | 'getPrChangedFiles' | 'getPrFileDiff'

export function answerPullRequestRequests(
  needs: PullRequestRequestNeeds,
): Pick<WindowBridge['tracker'], PullRequestRequests> {
  const { endpoint, providers } = needs

  const ask =
    <P extends PullRequestParams, R>(
      answer: (sourceControl: SourceControlProvider, params: P, pullRequests: IssuePullRequests) => Promise<R>,
    ) =>
    async (params: P) => {
      const { worktree_path: worktreePath, tab_id: tabId, repository_window_id: repoWindowId } = params
      const { pr_number, is_local } = params
      return providers.withWorktreeScm(
        { worktreePath, tabId, repoWindowId, pr_number, is_local },
        (sourceControl, pullRequests) => answer(sourceControl, params, pullRequests),
      )
    }

  return {
    /** Asked before an agent starts, so like the agent's own calls it needs no account at the host. */
    async findPrForIssue({ cwd, repository_window_id, issueNumber }) {
      const findAt = (params: TrackerParams) =>
        providers.withSourceControl({ ...params, cwd, repository_window_id }, async (_, pullRequests) => {
          const isLocal = pullRequests.host.providerName === 'local'
          return { pr: await pullRequests.find(issueNumber), isLocal }
        })
      const { pr, isLocal } = await findAt({})
      // Even a merged one is newer than a local one, whose commits it has taken over.
      if (isLocal || pr) return pr
      const { pr: kept } = await findAt({ provider: 'local' })
      return kept && !kept.merged ? { ...kept, isLocal: true } : null
    },
    getPrDetails: ask(async (sourceControl, { pr_number, worktree_path }, pullRequests) => {
      const details = await sourceControl.getPrDetails(pr_number)
      const [worktree, checkedOut, issue] = await Promise.all([
        compareWorktree(worktree_path, details.headRefOid).catch(() => undefined),
        compareBranch(worktree_path, details).catch(() => undefined),
        pullRequests.issueOf(details).catch(() => undefined),
      ])
      return { ...details, worktree, ...(checkedOut?.branch && { isCheckedOut: checkedOut.isOfPr }), ...issue }
    }),
    getPrDiff: ask(async (sourceControl, { pr_number }) =>
      (await sourceControl.getPrDiff(pr_number)).slice(0, MOST_DIFF_CHARACTERS),
    ),

    mergePr: ask(async (sourceControl, { worktree_path: worktreePath, pr_number, tab_id, ...merge }) => {
      const tell = (active: boolean) => endpoint.broadcast('git.onMergeInProgress', { worktreePath, active })
      tell(true)
      try {
        const result = await sourceControl.mergePr(
          pr_number,
          merge.merge_method,
          merge.delete_branch,
          merge.reviewed_commit,
        )
        if (result.merged && tab_id) countMerge(needs, tab_id)
        return result
      } finally {
        tell(false)
      }
    }),

    getPrChangedFiles: ask(async (sourceControl, { pr_number }) => {
      if (!sourceControl.getPrChangedFiles) {
        throw new Error('getPrChangedFiles is only supported for local SCM provider')
      }
      return sourceControl.getPrChangedFiles(pr_number)
    }),
    getPrFileDiff: ask(async (sourceControl, { pr_number, file_path }) => {
      if (!sourceControl.getPrFileDiff) throw new Error('getPrFileDiff is only supported for local SCM provider')
      const diff = await sourceControl.getPrFileDiff(pr_number, file_path)
      assertDiffSize(diff.length)
      return diff
    }),
  }
}

/** The merge is done, so a failure here must not make it look failed. */
function countMerge({ countMergedPr }: PullRequestRequestNeeds, tabId: string): void {
  try {
    countMergedPr(tabId)
  } catch (error) {
    logger.debug('tracker', 'mergePr', `best-effort merged_prs increment failed: ${(error as Error).message}`)
  }
}
