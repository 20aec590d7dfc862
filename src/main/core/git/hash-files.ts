import { git } from './git'

/** The ids under which git would store files. */
export async function hashFiles(worktree: string, paths: string[], ...options: string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const input = paths.map((path) => `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"\n`).join('')
  return (await git(worktree, ['hash-object', '--stdin-paths', ...options], { input })).stdout.trim().split('\n')
}
