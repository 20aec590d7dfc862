import { GitError, git } from '@main/core/git/git'

interface Push {
  directory: string
  /** The branch of origin that gets the commits. */
  into: string
  /** The run of the agent that pushes. Missing for Ivra's own pushes. */
  agent?: string
}

/** What hosts say of a protected branch. Other refusals are about the commits, such as one with a secret or a large file. */
const PROTECTION = /protected|pull request|status check|not permitted|permission denied/i

/** The protected branches into which origin has refused a push, with the agents that know it. */
const refusals = new Map<string, Set<string | undefined>>()

async function keyOf({ directory, into }: Push): Promise<string> {
  return `${(await git(directory, ['remote', 'get-url', 'origin'])).stdout.trim()} ${into}`
}

function isProtected(error: unknown): boolean {
  const output = error instanceof GitError ? error.result.stderr : ''
  return output.includes('[remote rejected]') && PROTECTION.test(output)
}

/** Runs a push, and remembers whether origin refuses it because the branch is protected. */
export async function notingRefusal<T>(push: Push, run: () => Promise<T>): Promise<T> {
  const key = await keyOf(push)
  try {
    const result = await run()
    refusals.delete(key)
    return result
  } catch (error) {
    if (isProtected(error)) refusals.set(key, new Set([push.agent]))
    throw error
  }
}

/** Tells each agent only once, since the protection of the branch can be lifted at any time. */
export async function assertNotRefused(push: Push): Promise<void> {
  const informed = refusals.get(await keyOf(push))
  if (!informed || informed.has(push.agent)) return
  informed.add(push.agent)
  throw new Error(
    `origin has refused a push to "${push.into}", since the branch is protected. Push to another name with remote_ref and open a pull request from there. Only if the user says that origin accepts it by now, repeat this call.`,
  )
}
