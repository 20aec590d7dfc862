import type { DatabaseConnection } from '@main/core/database/connection'
import { readSettings } from '@main/core/settings/settings-service'
import { resolveWorktreeDirectory } from '@main/core/settings/worktree-directory'

/** The folder under which every agent's worktree lies. */
export function worktreeRoot(connection: DatabaseConnection): string {
  return resolveWorktreeDirectory(readSettings(connection).worktreeDirectory)
}
