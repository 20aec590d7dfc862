import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { readSettings } from '@main/core/settings/settings-service'

/** The folder under which every agent's worktree lies. */
export function worktreeRoot(connection: DatabaseConnection): string {
  const chosen = readSettings(connection).worktreeDirectory || join('.ivra', 'worktrees')
  // A relative path is resolved against the home directory; git would resolve it against each project.
  const directory = chosen.replace(/^~(?=$|[/\\])/, homedir())
  return resolve(homedir(), directory)
}
