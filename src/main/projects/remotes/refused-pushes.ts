import { GitError, git } from '@main/core/git/git'

interface Push {
  directory: string
  /** The branch of origin that gets the commits. */
  into: string
  tabId?: string
}

/** The pushes that origin has refused last, for example into a protected branch, with the tabs whose agents know it. */
const refusals = new Map<string, Set<string | undefined>>()

async function keyOf({ directory, into }: Push): Promise<string> {
  return `${(await git(directory, ['remote', 'get-url', 'origin'])).stdout.trim()} ${into}`
}

const isRefusedByOrigin = (error: unknown): boolean =>
  error instanceof GitError && error.result.stderr.includes('[remote rejected]')

/** Runs a push, and remembers whether origin refuses it. */
export async function notingRefusal<T>(push: Push, run: () => Promise<T>): Promise<T> {
  const key = await keyOf(push)
  try {
    const result = await run()
    refusals.delete(key)
    return result
  } catch (error) {
    if (isRefusedByOrigin(error)) refusals.set(key, new Set([push.tabId]))
    throw error
  }
}

/** Tells each agent only once, since the protection of the branch can be lifted at any time. */
export async function assertNotRefused(push: Push): Promise<void> {
  const informed = refusals.get(await keyOf(push))
  if (!informed || informed.has(push.tabId)) return
  informed.add(push.tabId)
  throw new Error(
    `origin has refused the latest push to "${push.into}". Push to another name with remote_ref and open a pull request from there. Only if the user says that origin accepts it by now, repeat this call.`,
  )
}
