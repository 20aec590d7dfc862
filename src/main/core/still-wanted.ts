import { AsyncLocalStorage } from 'node:async_hooks'

const callers = new AsyncLocalStorage<() => void>()

/**
 * Runs the work of a call whose caller can end at any time. `assertCaller` throws once it has, and `assertStillWanted`
 * calls it from any depth of the work.
 */
export const whileWanted = <Result>(assertCaller: () => void, work: () => Result): Result =>
  callers.run(assertCaller, work)

/**
 * For slow work, right before it changes a worktree or asks the user: the tab may have its next agent by then. Does nothing
 * in work that no agent has asked for.
 */
export const assertStillWanted = (): void => callers.getStore()?.()
