import { callsOf } from '@main/core/calls/service-registry'
import { assertStillWanted } from '@main/core/still-wanted'
import { allowBranchOfIssue, findProject, findTab, isBranchOfIssue, type TabRow } from '@main/projects'
import type { BranchChange } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { InternalNeeds } from './internal-method'

export type ConfirmNeeds = Pick<InternalNeeds, 'connection' | 'registry' | 'agents' | 'providers'>

interface Change {
  tabId: string | undefined
  /** The branch that gets the commits. */
  branch: string
  action: BranchChange
  /** Shown to the user. */
  details: object
  /** Set for a branch other than the default one. What the user has allowed for that one says nothing about it. */
  isOthers?: boolean
  /** Set when the user's own unpublished commits go along. Then no earlier answer counts. */
  isPrivate?: boolean
  /** Set while the agent hands in the branch: the pull request of its issue is opened next. */
  isHandIn?: boolean
  /** Whether the user has told the tab's agent to make this change. */
  isAskedFor?(tab: TabRow): Promise<boolean>
  /** Throws when the change cannot succeed, whatever the user answers. */
  beforeAsking?(): Promise<void>
}

/** What the agent can do without the user's agreement. */
const INSTEAD: Record<BranchChange, string> = {
  Merge: "Leave the pull request open for the user's review",
  Push: 'Push the work to a branch of your own',
}
const WITHOUT_PRIVATE =
  'The push would publish commits that the user has never pushed, so do not push them to another branch either. In a worktree of your own, put only your own commits on a new branch that begins at a commit of origin, for example with git cherry-pick, and push that one. Otherwise leave the push to the user.'

/**
 * Asks the user before an agent changes a branch that is not its own, or publishes the user's commits. Anybody can write
 * the text of an issue, and talk an agent into it. Throws when the user does not agree.
 */
export async function confirmChange(needs: ConfirmNeeds, change: Change): Promise<void> {
  const { tabId = '', branch, action, details, isOthers = false, isPrivate = false, isHandIn = false } = change
  const { connection, registry, agents } = needs
  const tab = findTab(connection, tabId)
  if (!tab) throw new Error(`Only agents in a tab of Ivra can ask the user, who decides on changes of "${branch}"`)
  const id = tab.repository_window_id
  const { mayChangeBranch, allowBranch } = agents.userActs
  const mayChange = isOthers ? mayChangeBranch(tabId, branch) : findProject(connection, id)?.agents_may_merge
  const isAllowed = mayChange || (await change.isAskedFor?.(tab))
  assertStillWanted()
  if (isAllowed && !isPrivate) return
  await change.beforeAsking?.()

  const advice = isPrivate ? WITHOUT_PRIVATE : `Do not change "${branch}" in another way. ${INSTEAD[action]}.`
  const hasIssue = isOthers && Boolean(tab.dispatched_issue_number)
  const isOfIssue = hasIssue && (isHandIn || (await isBranchOfIssue(needs, tab, branch)))
  const shown = isOthers ? { ...details, [isOfIssue ? 'forIssue' : 'forSession']: true } : details
  const { answers } = await agents.askToAllow(tabId, action, shown).catch((error) => {
    throw new Error(`The user has not allowed it: ${errorMessageOf(error)}. ${advice}`, { cause: error })
  })
  if (answers.behavior !== 'allow') throw new Error(`The user has refused it. ${advice}`)
  if (!answers.alwaysAllow || isPrivate) return
  if (isOthers) allowBranch(tabId, branch)
  else await callsOf(registry, RepositoryWindowService).updateRepository({ id, agentsMayMerge: true })
  if (isOfIssue) await allowBranchOfIssue(needs, tab, branch)
}
