import { readFile, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { pathExists } from '../files/path-exists'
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
 * The remotes of a repository or worktree; none when it cannot be read. One launch of an agent asks a dozen times, so the
 * answer is cached while the repository's configuration file stays the same.
 */
export async function listRemotes(directory: string): Promise<readonly Remote[]> {
  if (!(await pathExists(directory))) return []
  const folder = await findSharedFolder(directory)
  const config = await stat(join(folder, 'config')).catch(() => undefined)
  if (!config) return readRemotes(directory).catch(() => [])

  const configVersion = `${config.ino} ${config.size} ${config.ctimeMs}`
  let entry = cache.get(folder)
  if (entry?.configVersion !== configVersion || performance.now() > entry.expiresAt) {
    entry = { configVersion, expiresAt: performance.now() + CACHE_MS, remotes: readRemotes(directory) }
    cache.set(folder, entry)
  }
  return entry.remotes.catch(() => {
    cache.delete(folder)
    return []
  })
}

/** A worktree's `.git` is a file that names a folder within the repository's own. */
async function findSharedFolder(directory: string): Promise<string> {
  const path = join(directory, '.git')
  const link = await readFile(path, 'utf8').catch(() => '')
  const [, repository] = /^gitdir: (.+)\/worktrees\/[^/]+$/.exec(link.trim()) ?? []
  return repository ? resolve(directory, repository) : path
}

async function readRemotes(directory: string): Promise<Remote[]> {
  const { stdout } = await git(directory, ['remote', '-v'])
  return Array.from(stdout.matchAll(/^(\S+)\t(.+) \(fetch\)/gm), ([, name = '', url = '']) => ({ name, url }))
}
