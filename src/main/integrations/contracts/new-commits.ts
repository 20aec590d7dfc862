import type { MergeResult } from '@shared/pull-requests'

/** The answer to a merge when the pull request no longer ends with the commit that was reviewed. */
export function refuseNewCommits(prNumber: number): MergeResult {
  const message = `New commits have arrived in pull request #${prNumber}. Read it again before you merge it.`
  return { merged: false, message }
}
