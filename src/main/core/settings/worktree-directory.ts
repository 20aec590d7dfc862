import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { errorMessageOf } from '@shared/error-message'

/** The absolute path that a value of the setting `worktreeDirectory` stands for. */
export function resolveWorktreeDirectory(setting: string): string {
  const chosen = setting || join('.ivra', 'worktrees')
  // A relative path is resolved against the home directory; git would resolve it against each project.
  const directory = chosen.replace(/^~(?=$|[/\\])/, homedir())
  return resolve(homedir(), directory)
}

/** Throws unless the directory can be written to, or can be created. It creates nothing. */
export function checkWorktreeDirectory(setting: string): void {
  const directory = resolveWorktreeDirectory(setting)
  let existing = directory
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing)
  try {
    if (!statSync(existing).isDirectory()) throw new Error(`${existing} is not a directory`)
    accessSync(existing, constants.W_OK | constants.X_OK)
  } catch (error) {
    throw new Error(`Worktrees cannot be created in ${directory}. Choose another directory. (${errorMessageOf(error)})`)
  }
}
