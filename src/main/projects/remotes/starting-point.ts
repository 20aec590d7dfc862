import { ANSWER_LIMIT_MS, git } from '@main/core/git/git'
import { findTip } from '@main/core/git/refs'
import { type GitLogin, withGitAuth } from '@main/integrations'
import { errorMessageOf } from '@shared/error-message'
import { explainMissingBase, fullRefOf, type WorkBase } from '@shared/work-base'
import { fetchRemote } from './fetch-remote'
import type { LoginFor } from './remote-login'
import type { ResolveWorkBase } from './work-base'

export interface StartingPoint {
  base: WorkBase
  /** The base's latest commit that is known here. */
  commit: string
}

/**
 * Finds the commit at which every task and every new branch begins, whatever the project has checked out. The base is
 * fetched only if it never was, as in a clone of another branch.
 */
export async function findStartingPoint(
  directory: string,
  { resolveWorkBase, loginFor }: { resolveWorkBase: ResolveWorkBase; loginFor: LoginFor },
): Promise<StartingPoint> {
  const base = await resolveWorkBase(directory)
  let commit = await findTip(directory, fullRefOf(base))
  if (!commit && base.isRemote) {
    await fetchRemote(directory, 'origin', { loginFor }).catch((cause) => {
      throw new Error(`${base.ref} has never been fetched, and cannot be now: ${errorMessageOf(cause)}`, { cause })
    })
    commit = await findTip(directory, fullRefOf(base))
  }
  if (!commit) throw new Error(explainMissingBase(base))
  return { base, commit }
}

/** Call it before a push: while origin has no base branch, any branch would publish all commits of the project. */
export async function assertBasePublished(directory: string, base: WorkBase, login?: GitLogin): Promise<void> {
  if (await findTip(directory, fullRefOf(base))) return
  // The origin may have been added since the last fetch.
  await withGitAuth(login, (env) => git(directory, ['fetch', 'origin'], { env, answerWithin: ANSWER_LIMIT_MS }))
  if (!(await findTip(directory, fullRefOf(base)))) throw new Error(explainMissingBase(base))
}
