import { findHooks } from '@main/core/git/hooks'
import { placeOfTab } from './calling-place'
import type { Caller } from './calling-tab'
import type { InternalNeeds } from './internal-method'

/** The hooks that git runs on the host for a call of an agent. */
const HOOKS_OF: Record<string, string[]> = {
  pushBranch: ['pre-push'],
  submitWork: ['pre-push', 'post-checkout'],
  syncUpstream: ['pre-merge-commit', 'prepare-commit-msg', 'commit-msg', 'post-merge', 'post-checkout', 'pre-push'],
}

/**
 * Hooks start programs of the project, such as its tests, and the agent can edit these. Once the user has refused it a
 * command, it must not run the same command that way. Throws when the user does not agree.
 */
export async function confirmHooks(
  { connection, agents, resolveWorkBase }: Pick<InternalNeeds, 'connection' | 'agents' | 'resolveWorkBase'>,
  method: string,
  caller: Caller,
): Promise<void> {
  const names = HOOKS_OF[method]
  if (!names || !agents.hasRefusedCommand(caller.tab_id ?? '')) return
  const { tabId, directory } = placeOfTab(connection, caller)
  // Nothing is pushed for local pull requests.
  const { isRemote } = await resolveWorkBase(directory)
  const wanted = [...names, 'reference-transaction'].filter((name) => isRemote || name !== 'pre-push')
  const hooks = (await findHooks(directory, wanted)).join(', ')
  if (!hooks) return

  const { answers } = await agents.askToAllow(tabId, 'Run hooks', { hooks }, [])
  if (answers.behavior !== 'allow') {
    throw new Error(`The user has refused to run the project's git hooks (${hooks}). Leave this step to the user.`)
  }
}
