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
  { number: merged, head, base, isFork }: PrListItem,
  commit: string | undefined,
  host: BranchHost,
): Promise<MergeResult> {
  if (isFork) return result
  const keptFor = (reason: string) => ({
    ...result,
    message: `${result.message}. The branch ${head} was kept: ${reason}`,
  })
  try {
    // Without the branch, a host closes the pull requests that come from it or go into it.
    const others = await host.pullRequests.listPrs({ state: 'open', head })
    const dependent = await host.pullRequests.listPrs({ state: 'open', base: head })
    const tip = await host.headOf(head)
    if (!tip) return result
    if (!commit || !tip.startsWith(commit)) return { ...keptFor('it has newer commits'), missesNewCommits: true }
    const next = others.find(({ number, isFork }) => number !== merged && !isFork)
    if (next) return keptFor(`pull request #${next.number} comes from it too`)
    for (const { number } of dependent) await host.changeBase(number, base)
    await host.deleteBranch(head, tip)
    return result
  } catch (error) {
    // Repositories can be set to delete merged branches by themselves.
    return hasStatus(error, 404) ? result : keptFor(errorMessageOf(error))
  }
}
