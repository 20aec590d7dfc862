import { setTimeout } from 'node:timers/promises'
import { GitError, type GitResult, git } from './git'

export interface RetryNotice {
  nextAttempt: number
  totalAttempts: number
  delayMs: number
}

interface RetryOptions {
  onRetry?(notice: RetryNotice): void
  wait?(ms: number): Promise<unknown>
}

const ATTEMPTS = 5
// Of two fetches at once, the slower one finds the branches moved already: "is at … but expected …".
const LOCKED = /index\.lock|Another git process seems to be running|\.lock': File exists| but expected [0-9a-f]{40}/

/** Runs a git command again while another process holds the repository. Its messages must be in English. */
export async function retryOnGitLock<T>(run: () => Promise<T>, options: RetryOptions = {}): Promise<T> {
  const { onRetry, wait = setTimeout } = options
  for (let attempt = 1; ; attempt++) {
    try {
      return await run()
    } catch (error) {
      if (attempt === ATTEMPTS || !isLocked(error)) throw error
      const delayMs = 100 * 2 ** attempt + Math.floor(Math.random() * 100)
      onRetry?.({ nextAttempt: attempt + 1, totalAttempts: ATTEMPTS, delayMs })
      await wait(delayMs)
    }
  }
}

/** Runs git with messages that can be matched, and again while the repository is locked. */
export function gitWithRetry(
  directory: string,
  args: string[],
  { env = process.env, ...options }: Parameters<typeof git>[2] = {},
): Promise<GitResult> {
  return retryOnGitLock(() => git(directory, args, { env: { ...env, LC_ALL: 'C' }, ...options }))
}

function isLocked(error: unknown): boolean {
  return error instanceof GitError && LOCKED.test(error.result.stderr)
}
