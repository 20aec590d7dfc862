import { type IssuePullRequests, resolveEpicBaseBranch } from '@main/integrations'
import type { WorkBase } from '@shared/work-base'
import { findEpicBranch } from './find-epic-branch'
import type { LoginFor } from './remote-login'

/**
 * The branch that the pull request of an epic's sub-issue goes into. Undefined when the work would end on an epic branch that
 * no pull request brings into the base.
 */
export async function findEpicPrBase(
  pullRequests: IssuePullRequests,
  epic: number,
  { directory, base, loginFor }: { directory: string; base: WorkBase; loginFor: LoginFor },
): Promise<string | undefined> {
  const tracking = await resolveEpicBaseBranch(pullRequests, epic, base.branch)
  // After the epic's merge, its late sub-issues go into the base like any other work.
  if (tracking.prNumber !== undefined || tracking.isMerged) return tracking.branch
  // Epics that were not planned in Ivra have no branch, and their sub-issues start from the base like any other.
  return (await findEpicBranch(epic, directory, base, loginFor)).branch ? undefined : base.branch
}
