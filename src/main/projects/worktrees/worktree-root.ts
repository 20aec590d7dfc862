import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'

/** The folder under which every agent's worktree lies. */
export function worktreeRoot(connection: DatabaseConnection): string {
  const settings = connection.queryOne<{ worktree_directory: string }>('SELECT worktree_directory FROM settings')
  // As the user would type it in a terminal at home; git would resolve it in each project.
  const directory = (settings?.worktree_directory || join('.ivra', 'worktrees')).replace(/^~(?=$|[/\\])/, homedir())
  return resolve(homedir(), directory)
}
