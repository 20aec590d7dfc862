import { assertBranchName } from '@main/core/git/branch-name'
import { listWorktrees } from '@main/core/git/worktree-list'
import {
  createLoginLookup,
  findEpicBranch,
  findTabBySession,
  listWorktreesWithStatus,
  prunePermissions,
  scanPermissions,
  syncUpstreamNative,
} from '@main/projects'
import { isBaseBranch } from '@shared/work-base'
import { hostDirectoryOf, placeOfTab } from './calling-place'
import type { Caller } from './calling-tab'
import { confirmChange } from './confirm-change'
import type { InternalMethod, InternalNeeds } from './internal-method'
import { confirmPush, isGuardedBranch, pushBranch } from './push-branch'

interface Push extends Caller {
  branch?: string
  remote_ref?: string
  set_upstream?: boolean
}

interface UpstreamSync extends Caller {
  epic_branch?: string
  task_branch?: string
}

/** Methods on the calling tab's worktree, or on all worktrees of its repository. */
export function createGitMethods(needs: InternalNeeds): Record<string, InternalMethod> {
  const { connection, sandboxes, resolveWorkBase } = needs
  const loginFor = createLoginLookup(needs)
  const directoryOf = (caller: Caller) => hostDirectoryOf(connection, caller)

  async function rootAndWorktrees(caller: Caller): Promise<[string, string[]]> {
    const directory = directoryOf(caller)
    const [root = directory, ...others] = (await listWorktrees(directory)).map(({ path }) => path)
    return [root, others]
  }

  return {
    async pushBranch({ branch, remote_ref, set_upstream, ...caller }: Push) {
      const { tabId, directory } = placeOfTab(connection, caller)
      return pushBranch(needs, { tabId, worktree: directory, branch, target: remote_ref, setUpstream: set_upstream })
    },

    async syncUpstream({ epic_branch, task_branch, ...caller }: UpstreamSync) {
      // It merges and switches branches, which a tab must never do in the user's own checkout.
      const cwd = directoryOf(caller.tab_id ? { tab_id: caller.tab_id } : caller)
      const base = await resolveWorkBase(cwd)
      // The epic's branch is pushed, which only the user decides for the base.
      const epicBranch = epic_branch && isBaseBranch(base, epic_branch) ? undefined : epic_branch
      if (epicBranch) {
        await assertBranchName(epicBranch)
        const push = { tabId: caller.tab_id, worktree: cwd, branch: epicBranch, into: epicBranch }
        await confirmPush(needs, base, { ...push, isUnfinished: true })
      }
      const sync = { base, epicBranch, taskBranch: task_branch, loginFor }
      return (await sandboxes.syncUpstream(caller.tab_id ?? '', cwd, sync)) ?? syncUpstreamNative({ cwd, ...sync })
    },

    async findEpicBranch({ issue_number, ...caller }: Caller & { issue_number: number }) {
      const directory = directoryOf(caller)
      return findEpicBranch(issue_number, directory, await resolveWorkBase(directory), loginFor)
    },

    /** Asked by the hook that runs before an agent's shell commands. */
    isGuardedBranch: ({ branch, ...caller }: Caller & { branch: string }) =>
      isGuardedBranch(needs, placeOfTab(connection, caller), branch),

    /** Asks the user before a `git push` in an OpenCode session. Throws when they do not agree. */
    async confirmGitPush({ session_id, branch, command }: { session_id: string; branch: string; command: string }) {
      const tabId = findTabBySession(connection, session_id)?.id
      if (!tabId) return
      const place = placeOfTab(connection, { tab_id: tabId })
      if (!(await isGuardedBranch(needs, place, branch).catch(() => false))) return
      await confirmChange(needs, { tabId, branch, action: 'Push', details: { into: branch, command }, isOthers: true })
    },

    /** The same before another command that can change the user's own work. */
    async confirmCommand({ session_id, ...request }: { session_id: string; command: string; warning: string }) {
      const tabId = findTabBySession(connection, session_id)?.id
      if (!tabId) return
      const { answers } = await needs.agents.askToAllow(tabId, 'Run command', request, [])
      if (answers.behavior !== 'allow') throw new Error('The user has refused this command')
    },

    listWorktrees: async (caller: Caller) => listWorktreesWithStatus(directoryOf(caller)),
    scanPermissions: async (caller: Caller) => scanPermissions(...(await rootAndWorktrees(caller))),
    async prunePermissions(caller: Caller) {
      const { tabId } = placeOfTab(connection, caller)
      return prunePermissions(...(await rootAndWorktrees(caller)), async (rules) => {
        const { answers } = await needs.agents.askToAllow(tabId, 'Allow for all agents', { rules }, [])
        return answers.behavior === 'allow'
      })
    },
  }
}
