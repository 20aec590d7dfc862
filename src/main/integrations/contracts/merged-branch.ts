import { errorMessageOf } from '@shared/error-message'
import type { MergeResult, PrListItem } from '@shared/pull-requests'
import { hasStatus } from '../http/api-error'
import type { SourceControlProvider } from './source-control'

interface BranchHost {
  pullRequests: Pick<SourceControlProvider, 'listPrs'>
  /** The branch's last commit. Undefined, or status 404, when there is no such branch. */
  headOf(branch: string): Promise<string | undefined>
  deleteBranch(branch: string, head: string): Promise<void>
  changeBase(prNumber: number, base: string): Promise<unknown>
}

/**
 * Deletes the branch of a pull request after its merge. Hosts that do so themselves take the branch with whatever was
 * pushed since. `commit` is the last one that was merged, possibly abbreviated. Adds to the message why a branch was kept.
 */
export async function deleteMergedBranch(
  result: MergeResult,
  { head, base, isFork }: PrListItem,
  commit: string | undefined,
  host: BranchHost,
): Promise<MergeResult> {
  if (isFork) return result
  const keptFor = (reason: string) => ({
    ...result,
    message: `${result.message}. The branch ${head} was kept: ${reason}`,
  })
  try {
    const dependent = await host.pullRequests.listPrs({ state: 'open', base: head })
    const tip = await host.headOf(head)
    if (!tip) return result
    if (!commit || !tip.startsWith(commit)) return { ...keptFor('it has newer commits'), missesNewCommits: true }
    for (const { number } of dependent) await host.changeBase(number, base)
    await host.deleteBranch(head, tip)
    return result
  } catch (error) {
    // Repositories can be set to delete merged branches by themselves.
    return hasStatus(error, 404) ? result : keptFor(errorMessageOf(error))
  }
}
