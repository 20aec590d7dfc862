import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { PullRequestParams } from '@shared/pull-requests'
import type { WindowBridge } from '@shared/window-bridge/members'
import type { SourceControlProvider } from '../contracts/source-control'
import { ensureSessionRow } from '../issue-registry/link-session'
import type { Providers } from '../providers/bootstrap-providers'

export interface PullRequestRequestNeeds {
  endpoint: Pick<WindowEndpoint, 'broadcast'>
  connection: DatabaseConnection
  providers: Pick<Providers, 'resolveWorktreeScm'>
}

export type PullRequestRequests =
  'findPrForIssue' | 'getPrDetails' | 'getPrDiff' | 'mergePr' | 'getPrChangedFiles' | 'getPrFileDiff'

export function answerPullRequestRequests(
  needs: PullRequestRequestNeeds,
): Pick<WindowBridge['tracker'], PullRequestRequests> {
  const { endpoint, connection, providers } = needs

  const ask =
    <P extends PullRequestParams, R>(answer: (sourceControl: SourceControlProvider, params: P) => Promise<R>) =>
    async (params: P) => {
      const { worktree_path: worktreePath, tab_id: tabId } = params
      return answer(await providers.resolveWorktreeScm({ worktreePath, tabId }), params)
    }

  return {
    async findPrForIssue({ cwd = '', repository_window_id: repoWindowId, issueNumber, project_key }) {
      const sourceControl = await providers.resolveWorktreeScm({ worktreePath: cwd, repoWindowId })
      return sourceControl.findPrForIssue(issueNumber, project_key)
    },
    getPrDetails: ask((sourceControl, { pr_number }) => sourceControl.getPrDetails(pr_number)),
    getPrDiff: ask((sourceControl, { pr_number }) => sourceControl.getPrDiff(pr_number)),

    mergePr: ask(
      async (sourceControl, { worktree_path: worktreePath, pr_number, tab_id, merge_method, delete_branch }) => {
        const tell = (active: boolean) => endpoint.broadcast('git.onMergeInProgress', { worktreePath, active })
        tell(true)
        try {
          const result = await sourceControl.mergePr(pr_number, merge_method, delete_branch)
          if (result.merged && tab_id) countMerge(connection, tab_id)
          return result
        } finally {
          tell(false)
        }
      },
    ),

    getPrChangedFiles: ask(async (sourceControl, { pr_number }) => {
      if (!sourceControl.getPrChangedFiles) {
        throw new Error('getPrChangedFiles is only supported for local SCM provider')
      }
      return sourceControl.getPrChangedFiles(pr_number)
    }),
    getPrFileDiff: ask(async (sourceControl, { pr_number, file_path }) => {
      if (!sourceControl.getPrFileDiff) throw new Error('getPrFileDiff is only supported for local SCM provider')
      return sourceControl.getPrFileDiff(pr_number, file_path)
    }),
  }
}

/** For the usage reports. The merge is done, so nothing here may make it look like a failure. */
function countMerge(connection: DatabaseConnection, tabId: string): void {
  try {
    const session = ensureSessionRow(connection, tabId)
    if (!session) return
    const { sessions, id } = session.tables
    connection.run(
      `UPDATE ${sessions} SET merged_prs = merged_prs + 1, updated_at = datetime('now') WHERE ${id} = ?`,
      session.row.session_id,
    )
  } catch (error) {
    logger.debug('tracker', 'mergePr', `best-effort merged_prs increment failed: ${(error as Error).message}`)
  }
}
