import { findTab } from '@main/projects'
import { isMerged, type PrDetails } from '@shared/pull-requests'
import type { Caller } from './calling-tab'
import type { InternalNeeds } from './internal-method'

/** The calling tab's own pull request, if it is merged. Somebody may do that while an agent still revises it. */
export async function findOwnMergedPr(
  { connection, providers }: Pick<InternalNeeds, 'connection' | 'providers'>,
  { tab_id = '', cwd }: Caller,
): Promise<PrDetails | undefined> {
  const { pr_number, pr_was_read } = findTab(connection, tab_id) ?? {}
  // Agents also read others, such as the one of an earlier attempt at their issue.
  if (!pr_number || pr_was_read) return undefined
  const pr = await providers.withSourceControl({ tab_id, cwd, pr_number }, (host) => host.getPrDetails(pr_number))
  return isMerged(pr) ? pr : undefined
}
