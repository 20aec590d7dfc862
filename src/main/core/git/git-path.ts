import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { git } from './git'

/** The absolute path of a file in git's folder, such as "index". Each worktree has some files of its own. */
export async function gitPathOf(worktree: string, file: string): Promise<string> {
  // In a worktree, `.git` is a file, and only git knows which folder holds what. Hooks can be anywhere.
  if (file !== 'hooks' && existsSync(join(worktree, '.git', 'HEAD'))) return join(worktree, '.git', file)
  return resolve(worktree, (await git(worktree, ['rev-parse', '--git-path', file])).stdout.trim())
}
