import { setTimeout as sleep } from 'node:timers/promises'
import { git } from '@main/core/git/git'
import { retryOnGitLock } from '@main/core/git/retry-on-git-lock'
import { logger } from '@main/core/logging/logger'
import type { Flow } from './flow-step'

export function runGit(
  { worktreePath }: Flow,
  args: string[],
  options: { env?: NodeJS.ProcessEnv; allow?: number[] } = {},
) {
  return retryOnGitLock(() => git(worktreePath, args, options), {
    wait: sleep,
    onRetry: ({ nextAttempt, totalAttempts }) =>
      logger.info('pr-flow', 'git', `The repository is locked; attempt ${nextAttempt} of ${totalAttempts} follows`),
  })
}
