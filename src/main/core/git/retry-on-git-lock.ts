import { setTimeout } from 'node:timers/promises'
import { GIT_LOCK_ATTEMPTS, isGitLocked, lockRetryDelay } from '@shared/git-lock'
import { GitError, type GitResult, git } from './git'

export interface RetryNotice {
  nextAttempt: number
  totalAttempts: number
  delayMs: number
}

interface RetryOptions {
  onRetry?(notice: RetryNotice): void
  wait(ms: number): Promise<unknown>
}

/** Runs a git command again while another process holds the repository. */
export async function retryOnGitLock<T>(run: () => Promise<T>, { onRetry, wait }: RetryOptions): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run()
    } catch (error) {
      if (attempt === GIT_LOCK_ATTEMPTS || !isLocked(error)) throw error
      const delayMs = lockRetryDelay(attempt)
      onRetry?.({ nextAttempt: attempt + 1, totalAttempts: GIT_LOCK_ATTEMPTS, delayMs })
      await wait(delayMs)
    }
  }
}

/** Runs git, and again while the repository is locked. */
export function gitWithRetry(
  directory: string,
  args: string[],
  options?: Parameters<typeof git>[2],
): Promise<GitResult> {
  return retryOnGitLock(() => git(directory, args, options), { wait: setTimeout })
}

function isLocked(error: unknown): boolean {
  return error instanceof GitError && isGitLocked(error.result.stderr)
}
