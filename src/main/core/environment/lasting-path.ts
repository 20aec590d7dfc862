import { existsSync } from 'node:fs'

/**
 * Homebrew keeps each version of Node.js in a folder of its own, which goes with the next update. Its link in `opt` always
 * leads to the present version, so agents that start after an update still find it.
 */
export function lastingPathOf(program: string, exists = existsSync): string {
  const lasting = program.replace(/\/Cellar\/([^/]+)\/[^/]+\//, '/opt/$1/')
  return exists(lasting) ? lasting : program
}
