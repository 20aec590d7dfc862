export const GITHUB_HOST = 'github.com'

/** For a credential, by the host as typed; nothing when none is. */
export function baseUrlOfHost(host: string): string | undefined {
  const name = host
    .trim()
    .replace(/^https?:\/\//i, '')
    .replace(/\/+$/, '')
  return name ? `https://${name}` : undefined
}
