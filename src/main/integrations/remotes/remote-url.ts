import { listRemotes } from '@main/core/git/remotes'

/** A repository's distinct fetch URLs, origin's first, without those of sandboxes; none when it cannot be read. */
export async function readRemoteUrls(directory: string): Promise<string[]> {
  const urls = (await listRemotes(directory))
    .filter(({ name }) => !name.startsWith('sandbox-'))
    .sort((a, b) => Number(b.name === 'origin') - Number(a.name === 'origin'))
    .map(({ url }) => url)
  return [...new Set(urls.map(withoutLogin))]
}

/** Like `readRemoteUrls`, but only of origin: branches are pushed there, so no other host can have their pull requests. */
export async function readOriginUrls(directory: string): Promise<string[]> {
  const origin = (await listRemotes(directory)).find(({ name }) => name === 'origin')
  return origin ? [withoutLogin(origin.url)] : []
}

/** Removes the user name and token from an HTTP URL. */
export function withoutLogin(url: string): string {
  return url.trim().replace(/^(https?:\/\/)[^/]*@/i, '$1')
}

/**
 * The path of a repository on a host; nothing when the remote lies elsewhere. Remotes are written as
 * `https://host/path`, `ssh://git@host/path` or `git@host:path`. The host may be followed by the start of a path.
 */
export function pathOnHost(url: string, host: string): string | undefined {
  const address = withoutLogin(url).replace(/^(ssh:\/\/[^/:]+):\d+\//i, '$1/')
  const [, scheme, place = ''] = /^([a-z]+:\/\/)?(?:[^/@]*@)?(.*)$/i.exec(address) ?? []
  // Over SSH, self-hosted servers have neither the port nor the path of their web address.
  const server = /^https?:/i.test(scheme ?? '') ? host : host.replace(/[:/].*/, '')
  const separator = place[server.length]
  const isThere = place.slice(0, server.length).toLowerCase() === server.toLowerCase()
  if (!isThere || !(separator === '/' || (separator === ':' && !scheme))) return undefined
  return (
    place
      .slice(server.length + 1)
      .replace(/\/+$/, '')
      .replace(/\.git$/, '') || undefined
  )
}
