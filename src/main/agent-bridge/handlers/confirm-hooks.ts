import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { errorMessageOf } from '@shared/error-message'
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
 * command, it must not run the same command that way. The user is asked once for each refusal. Throws when the user does
 * not agree.
 */
export async function confirmHooks(
  { connection, agents, resolveWorkBase }: Pick<InternalNeeds, 'connection' | 'agents' | 'resolveWorkBase'>,
  method: string,
  caller: Caller,
): Promise<void> {
  const names = HOOKS_OF[method]
  if (!names || !agents.userActs.hasRefusedCommand(caller.tab_id ?? '')) return
  const { tabId, directory } = placeOfTab(connection, caller)
  // Nothing is pushed for local pull requests.
  const { isRemote } = await resolveWorkBase(directory)
  const wanted = [...names, 'reference-transaction'].filter((name) => isRemote || name !== 'pre-push')
  const hooks = (await findHooks(directory, wanted)).join(', ')
  if (!hooks) return

  const { answers } = await agents.askToAllow(tabId, 'Run hooks', { hooks }, []).catch((error) => {
    const reason = `The user has not allowed the project's git hooks (${hooks}) yet: ${errorMessageOf(error)}`
    throw new Error(`${reason}. Call this tool again to ask once more.`, { cause: error })
  })
  if (answers.behavior !== 'allow') {
    throw new Error(`The user has refused to run the project's git hooks (${hooks}). Leave this step to the user.`)
  }
  agents.userActs.forgetRefusedCommand(tabId)
}

/** Those of the named hooks that can start programs of the project. A sandbox's worktree has none. */
async function findHooks(worktree: string, names: string[]): Promise<string[]> {
  const folder = await gitPathOf(worktree, 'hooks')
  // Since git 2.54, hooks can also be commands in the configuration.
  const settings = ['config', '--null', '--get-regexp', String.raw`^hook\..+\.event$`]
  const { stdout } = await git(worktree, settings, { allow: [0, 1] })
  const events = stdout.split('\0').map((entry) => entry.split('\n')[1])
  const read = (...path: string[]) => readFile(join(folder, ...path), 'utf8').catch(() => '')
  const found = []
  for (const name of names) {
    const hook = await read(name)
    // Husky has a hook for every occasion. Each starts the script of that name in the folder above, if there is one.
    const script = hook && basename(folder) === '_' ? await read('..', name) : hook
    const commands = script.split('\n').filter((line) => line.trim() && !line.startsWith('#'))
    // Git LFS's own hooks consist of these two.
    const isOfLfs = (line: string) => line.startsWith('command -v git-lfs ') || line === `git lfs ${name} "$@"`
    if (!commands.every(isOfLfs) || events.includes(name)) found.push(name)
  }
  return found
}
