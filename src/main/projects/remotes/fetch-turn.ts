import { gitPathOf } from '@main/core/git/git-path'

/** The latest fetch of each repository, whose worktrees share what it brings. */
const running = new Map<string, Promise<unknown>>()

/**
 * Waits for a running fetch of the same repository before it begins another one: agents that start together would all
 * download the same commits. The second fetch brings what was published since the first one began.
 */
export async function afterRunningFetch<T>(
  directory: string,
  signal: AbortSignal | undefined,
  fetch: () => Promise<T>,
): Promise<T> {
  const repository = await gitPathOf(directory, 'packed-refs')
  await new Promise<void>((goOn) => {
    const before = running.get(repository) ?? Promise.resolve()
    before.catch(() => {}).then(() => goOn())
    signal?.addEventListener('abort', () => goOn())
  })
  const own = fetch()
  running.set(repository, own)
  try {
    return await own
  } finally {
    if (running.get(repository) === own) running.delete(repository)
  }
}
