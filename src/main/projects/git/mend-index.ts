import { open, rm, stat } from 'node:fs/promises'
import { git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { logger } from '@main/core/logging/logger'

/** A program of the user's may be at work in the worktree. Most locks last for milliseconds. */
const LOCK_PATIENCE_MS = 5000

/**
 * Removes a stale lock and rebuilds an empty index, as a killed git or a power loss leaves them. Every later command
 * would fail. Call it only while no agent runs in the worktree. No working file is changed.
 */
export async function mendIndex(worktree: string): Promise<void> {
  const index = await gitPathOf(worktree, 'index')
  const lock = await stat(`${index}.lock`).catch(() => undefined)
  if (lock && Date.now() - lock.mtimeMs > LOCK_PATIENCE_MS) {
    await rm(`${index}.lock`, { force: true })
    logger.warn('git', 'worktree', `Removed a lock that was left in ${worktree}`)
  }
  if (await isIndex(index)) return
  await rm(index, { force: true })
  await git(worktree, ['reset', '--quiet'])
  logger.warn('git', 'worktree', `Rebuilt the index of ${worktree}, which was empty`)
}

async function isIndex(path: string): Promise<boolean> {
  const file = await open(path).catch(() => undefined)
  if (!file) return false
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4)
    return buffer.toString('latin1', 0, bytesRead) === 'DIRC'
  } finally {
    await file.close()
  }
}
