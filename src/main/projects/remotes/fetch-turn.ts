import { NoAnswerError } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'

/** The latest fetch of each repository, whose worktrees share what it brings. */
const running = new Map<string, Promise<unknown>>()

interface Fetch {
  directory: string
  remote: string
  signal?: AbortSignal
}

/**
 * Waits for a running fetch of the same repository before it begins another one: agents that start together would all
 * download the same commits. The second fetch brings what was published since the first one began. When the server has
 * not answered the first one, the second fails too.
 */
export async function afterRunningFetch<T>({ directory, remote, signal }: Fetch, fetch: () => Promise<T>): Promise<T> {
  const key = `${await gitPathOf(directory, 'packed-refs')} ${remote}`
  await new Promise<void>((goOn, fail) => {
    if (signal?.aborted) return goOn()
    signal?.addEventListener('abort', () => goOn())
    const before = running.get(key) ?? Promise.resolve()
    before.then(
      () => goOn(),
      (error) => (error instanceof NoAnswerError ? fail(error) : goOn()),
    )
  })
  const own = fetch()
  running.set(key, own)
  try {
    return await own
  } finally {
    if (running.get(key) === own) running.delete(key)
  }
}
