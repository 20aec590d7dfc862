import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import { listMovedSubmodules, type MovedSubmodule, submoduleHoldsWork } from '../git/submodules'
import { fetchRemote } from './fetch-remote'
import type { LoginFor } from './remote-login'

/**
 * Runs a checkout or merge, after which git leaves the submodules at their old commits: an agent's `git add --all` would
 * then set them back for everybody. Submodules that the agent has moved before stay where they are.
 */
export async function bringingSubmodules<T>(worktree: string, loginFor: LoginFor, run: () => Promise<T>): Promise<T> {
  const moved = new Set((await listMovedSubmodules(worktree)).map(({ path }) => path))
  const result = await run()
  await updateSubmodules(worktree, loginFor, ({ path }) => !moved.has(path))
  return result
}

/** Checks out the recorded commits of the initialised submodules. One that holds work, or cannot be fetched, is left. */
export async function updateSubmodules(
  worktree: string,
  loginFor: LoginFor,
  isWanted: (submodule: MovedSubmodule) => boolean = () => true,
): Promise<void> {
  for (const submodule of (await listMovedSubmodules(worktree)).filter(isWanted)) {
    const { path, recorded } = submodule
    const directory = join(worktree, path)
    try {
      if (await submoduleHoldsWork(directory)) continue
      const known = await git(directory, ['cat-file', '-e', `${recorded}^{commit}`], { allow: [0, 1, 128] })
      if (known.code !== 0) await fetchRemote(directory, 'origin', { loginFor })
      await git(directory, ['-c', 'core.hooksPath=/dev/null', 'checkout', '--quiet', '--detach', recorded, '--'])
      await updateSubmodules(directory, loginFor)
    } catch (error) {
      logger.warn('git', 'submodule', `${directory} stays at another commit: ${errorMessageOf(error)}`)
    }
  }
}
