import { findTip } from '@main/core/git/refs'
import { addAgentBranch, findTab, isOwnBranch } from '@main/projects'
import { isBaseBranch } from '@shared/work-base'
import { confirmChange } from './confirm-change'
import type { InternalNeeds } from './internal-method'

interface Sync {
  tabId: string
  worktree: string
  otherBranch?: string
}

/**
 * Brings a tab's work over from its sandbox, when it has one. Asks the user before this moves a branch of theirs, and gives
 * the branches that they have allowed the agent to change.
 */
export async function syncSandbox(needs: InternalNeeds, { tabId, worktree, otherBranch }: Sync): Promise<string[]> {
  const { connection, sandboxes, resolveWorkBase } = needs
  const allowed: string[] = []
  async function beforeMove(branch: string, isNew: boolean): Promise<void> {
    if (isNew) {
      const projectId = findTab(connection, tabId)?.repository_window_id ?? ''
      if (!(await findTip(worktree, `refs/remotes/origin/${branch}`))) addAgentBranch(connection, projectId, branch)
      return
    }
    const isOthers = !isBaseBranch(await resolveWorkBase(worktree), branch)
    if (isOthers && (await isOwnBranch(needs, tabId, branch))) return
    await confirmChange(needs, { tabId, branch, action: 'Push', details: { branch, into: branch }, isOthers })
    allowed.push(branch)
  }
  await sandboxes.syncFromSandbox({ tabId, worktreePath: worktree, otherBranch, beforeMove })
  return allowed
}
