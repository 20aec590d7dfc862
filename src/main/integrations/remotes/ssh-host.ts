import { runProgram } from '@main/core/environment/run-program'

/** The services' hosts for networks that block port 22, each with the usual one. */
const OTHER_SSH_HOSTS: Record<string, string> = {
  'ssh.github.com': 'github.com',
  'altssh.gitlab.com': 'gitlab.com',
  'altssh.bitbucket.org': 'bitbucket.org',
}
const CACHE_MS = 60_000
const TIME_LIMIT_MS = 5000

const cache = new Map<string, { host: Promise<string>; expiresAt: number }>()

/**
 * Adds to each SSH address the one with the `HostName` of the SSH configuration, since people with several accounts use
 * aliases such as `git@github-work:a/b`. The written address stays first: a `HostName` can also be an IP address, which no
 * account is stored for.
 */
export async function withRealHosts(urls: string[]): Promise<string[]> {
  const both = await Promise.all(urls.map(async (url) => [url, await withRealHost(url)]))
  return [...new Set(both.flat())]
}

async function withRealHost(url: string): Promise<string> {
  const [, start, alias, end] = /^(ssh:\/\/(?:[^/@]*@)?|[^/@:]+@)([\w][\w.-]*)([:/].*)$/i.exec(url) ?? []
  if (!alias) return url
  const host = await resolveHost(alias.toLowerCase())
  return `${start}${host}${end}`
}

function resolveHost(alias: string): Promise<string> {
  const known = cache.get(alias)
  if (known && performance.now() < known.expiresAt) return known.host
  const host = readHostName(alias).then((name) => OTHER_SSH_HOSTS[name] ?? name)
  cache.set(alias, { host, expiresAt: performance.now() + CACHE_MS })
  return host
}

/** Asks SSH itself, whose configuration has patterns and included files. */
async function readHostName(alias: string): Promise<string> {
  const options = { timeout: TIME_LIMIT_MS, windowsHide: true }
  const { stdout } = await runProgram({ program: 'ssh', args: ['-G', alias], options }).catch(() => ({ stdout: '' }))
  return /^hostname (\S+)$/m.exec(stdout)?.[1]?.toLowerCase() ?? alias
}
