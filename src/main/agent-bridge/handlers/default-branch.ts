import { callsOf } from '@main/core/calls/service-registry'
import { assertStillWanted } from '@main/core/still-wanted'
import { findProject, findTab, type TabRow } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { InternalNeeds } from './internal-method'

interface Change {
  tabId: string | undefined
  /** The branch that gets the commits. */
  branch: string
  action: 'Merge' | 'Push'
  /** Shown to the user. */
  details: object
  /** Set when the user's own unpublished commits go along. Then no earlier answer counts. */
  isPrivate?: boolean
  /** Whether the user has told the tab's agent to make this change. */
  isAskedFor(tab: TabRow): Promise<boolean>
}

/**
 * Asks the user before an agent changes the project's default branch or publishes the user's commits. Anybody can write
 * the text of an issue, and talk an agent into it. Throws when the user does not agree.
 */
export async function confirmChange(
  { connection, registry, agents }: Pick<InternalNeeds, 'connection' | 'registry' | 'agents'>,
  { tabId = '', branch, action, details, isPrivate = false, isAskedFor }: Change,
): Promise<void> {
  const tab = findTab(connection, tabId)
  if (!tab) throw new Error(`Only agents in a tab of Ivra can ask the user, who decides on changes of "${branch}"`)
  const id = tab.repository_window_id
  const isAllowed = findProject(connection, id)?.agents_may_merge || (await isAskedFor(tab))
  assertStillWanted()
  if (isAllowed && !isPrivate) return

  const advice = `Do not change "${branch}" in another way. Leave the pull request open for the user's review.`
  const { answers } = await agents.askToAllow(tabId, action, details).catch((error) => {
    throw new Error(`The user has not allowed it: ${errorMessageOf(error)}. ${advice}`, { cause: error })
  })
  if (answers.behavior !== 'allow') throw new Error(`The user has refused it. ${advice}`)
  const { updateRepository } = callsOf(registry, RepositoryWindowService)
  if (answers.alwaysAllow && !isPrivate) await updateRepository({ id, agentsMayMerge: true })
}
