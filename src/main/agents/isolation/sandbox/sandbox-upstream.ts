import { assertBranchName } from '@main/core/git/branch-name'
import { assertStillWanted } from '@main/core/still-wanted'
import {
  describeMerge,
  fetchRemote,
  mergeBaseIntoEpic,
  statusOfMerge,
  type UpstreamSyncRequest,
  type UpstreamSyncResult,
} from '@main/projects'
import { ProgramError } from '../run-isolation-program'
import { baseRefOf, followHost, hostRefOf, type SandboxTab } from './sandbox-worktree'
import { gitInSandbox } from './sbx'

export type UpstreamSync = Omit<UpstreamSyncRequest, 'cwd'>

/**
 * Merges the base into the agent's branch in the sandbox, through the epic's branch when there is one. The sandbox has no
 * login for origin, so the host fetches, and updates the epic. A conflict in the sandbox stays open for the agent.
 */
export async function syncUpstreamInSandbox(
  tab: SandboxTab,
  directory: string,
  { base, epicBranch, taskBranch, loginFor }: UpstreamSync,
): Promise<UpstreamSyncResult> {
  for (const name of [epicBranch, taskBranch]) if (name) await assertBranchName(name)
  if (base.isRemote) await fetchRemote(tab.repoRoot, 'origin', { loginFor })
  const epic = taskBranch && epicBranch
  if (epic && (await mergeBaseIntoEpic({ cwd: tab.repoRoot, base, loginFor }, epic)).kind === 'conflict') {
    return { status: 'conflict', message: `Merge conflict while merging ${base.branch} into epic branch on host.` }
  }

  await followHost(tab, base)
  assertStillWanted()
  const merge = gitInSandbox(
    tab.sandboxName,
    directory,
  )(['merge', epic ? hostRefOf(epic) : baseRefOf(base), '--no-edit'])
  const status = await statusOfMerge(merge, (error) => (error instanceof ProgramError ? error.output : undefined))
  return describeMerge(status, epic ? 'epic' : base)
}
