import { homedir } from 'node:os'
import { join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'

/** The folder under which every agent's worktree lies. */
export function worktreeRoot(connection: DatabaseConnection): string {
  const settings = connection.queryOne<{ worktree_directory: string }>('SELECT worktree_directory FROM settings')
  return settings?.worktree_directory || join(homedir(), '.ivra', 'worktrees')
}
