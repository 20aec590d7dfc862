import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from './git'

/** Short, because the user's global configuration can rewrite a remote's URL too, and that is not checked. */
const CACHE_MS = 10_000

interface Remote {
  name: string
  /** Where it is fetched from; it may hold a login. */
  url: string
}

const cache = new Map<string, { configVersion: string; expiresAt: number; remotes: Promise<Remote[]> }>()

/**
 * A repository's remotes; none when it cannot be read. One launch of an agent asks a dozen times, so the answer for a
 * repository's own directory is cached while its configuration file stays the same.
 */
export async function listRemotes(directory: string): Promise<readonly Remote[]> {
  const config = await stat(join(directory, '.git', 'config')).catch(() => undefined)
  if (!config) return readRemotes(directory).catch(() => [])

  const configVersion = `${config.ino} ${config.size} ${config.ctimeMs}`
  let entry = cache.get(directory)
  if (entry?.configVersion !== configVersion || performance.now() > entry.expiresAt) {
    entry = { configVersion, expiresAt: performance.now() + CACHE_MS, remotes: readRemotes(directory) }
    cache.set(directory, entry)
  }
  return entry.remotes.catch(() => {
    cache.delete(directory)
    return []
  })
}

async function readRemotes(directory: string): Promise<Remote[]> {
  const { stdout } = await git(directory, ['remote', '-v'])
  return Array.from(stdout.matchAll(/^(\S+)\t(.+) \(fetch\)/gm), ([, name = '', url = '']) => ({ name, url }))
}
