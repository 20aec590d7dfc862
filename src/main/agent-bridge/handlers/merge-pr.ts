import { assertStillWanted } from '@main/core/still-wanted'
import { refuseNewCommits } from '@main/integrations'
import { findTab, isMadeForAgents, isOwnBranch } from '@main/projects'
import type { TrackerParams } from '@shared/issues'
import type { MergeMethod, MergeResult, PrDetails } from '@shared/pull-requests'
import { isBaseBranch } from '@shared/work-base'
import { isReviewedByUser } from './asked-by-user'
import type { CallingTab } from './calling-tab'
import { type ConfirmNeeds, confirmChange } from './confirm-change'
import { finishOtherIssues } from './finish-other-issues'
import type { InternalNeeds } from './internal-method'

export interface MergeNeeds extends ConfirmNeeds, Pick<InternalNeeds, 'broadcastIvraEvent' | 'resolveWorkBase'> {
  /** For the usage reports. Never fails. */
  countMergedPr(tabId: string): void
  tab: Pick<CallingTab, 'statusName'>
  /** Calls another method for the same agent. */
  call(method: string, args: object): Promise<unknown>
}

interface Merge extends TrackerParams {
  pr_number: number
  merge_method?: MergeMethod
  delete_branch?: boolean
}

/**
 * Merges a pull request for an agent, once the user agrees, and finishes the other issues that it closes. `seenCommit` is
 * the last commit of the pull request when the agent read it. A later one is not merged.
 */
export async function mergePr(
  needs: MergeNeeds,
  params: Merge,
  directory: string,
  seenCommit: string | undefined,
): Promise<MergeResult> {
  const { tab_id: tabId, repository_window_id: projectId, pr_number: number, merge_method, delete_branch } = params
  const confirmed = await confirmMerge(needs, params, directory, seenCommit)
  if (!confirmed) return refuseNewCommits(number)
  const { pr, keptBranch } = confirmed
  assertStillWanted()

  const result = await needs.providers.withSourceControl(params, (sourceControl) =>
    sourceControl.mergePr(number, merge_method, keptBranch ? false : delete_branch, pr.headRefOid),
  )
  if (!result.merged) return result
  if (tabId) {
    needs.countMergedPr(tabId)
    // The window reads an announced pull request again. The agent's turn may go on for a while.
    const { pr_number, pr_url, pr_was_read } = findTab(needs.connection, tabId) ?? {}
    if (pr_number === pr.number) {
      const pullRequest = { number: pr_number, url: pr_url ?? '', ...(pr_was_read === 1 && { wasRead: true as const }) }
      needs.broadcastIvraEvent(tabId, 'ivra.v1.pullRequestAssociated', pullRequest, projectId)
    }
  }
  const notes = await finishOtherIssues(needs, params, pr)
  // The host may be set to delete every merged branch.
  if (keptBranch) notes.push(`Ivra did not delete the branch ${keptBranch}, since it knows of no agent that made it`)
  return { ...result, message: [result.message, ...notes].join('. ') }
}

/**
 * Gives the pull request with its last commit, since more can arrive until the user has answered, and its branch if the
 * merge must not delete it. Undefined when the agent has last seen another commit: it has to read the pull request again
 * before the user is asked.
 */
async function confirmMerge(
  needs: MergeNeeds,
  params: Merge,
  directory: string,
  seenCommit: string | undefined,
): Promise<{ pr: PrDetails; keptBranch?: string } | undefined> {
  const { tab_id: tabId, pr_number: number } = params
  const pr = await needs.providers.withSourceControl(params, (scm) => scm.getPrDetails(number))
  const { title, headRefName: head, baseRefName: into, headRefOid: latest } = pr
  if (seenCommit && seenCommit !== latest) return undefined
  const base = await needs.resolveWorkBase(directory)
  const isOthers = !isBaseBranch(base, into)
  if (!isOthers || !(await isOwnBranch(needs, tabId, into))) {
    await confirmChange(needs, {
      ...{ tabId, branch: into, action: 'Merge', details: { number, title, into }, isOthers },
      isAskedFor: (tab) => isReviewedByUser(needs, tab, params),
    })
  }
  // Branches on this computer are never deleted with a merge.
  if (!params.delete_branch || pr.isFork || !base.isRemote) return { pr }
  const isOwn = !isBaseBranch(base, head) && (await isMadeForAgents(needs, tabId, head))
  return { pr, keptBranch: isOwn ? undefined : head }
}
