import { resolve } from 'node:path'
import { git } from './git'

/** The absolute path of a file in git's folder, such as "index". Each worktree has some files of its own. */
export async function gitPathOf(worktree: string, file: string): Promise<string> {
  return resolve(worktree, (await git(worktree, ['rev-parse', '--git-path', file])).stdout.trim())
}
