export const GITHUB_HOST = 'github.com'

/** For a credential, by the host as typed; the public GitHub needs none. */
export function githubBaseUrl(host: string): string | undefined {
  const name = host
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/+$/, '')
  return name === '' || name === GITHUB_HOST ? undefined : `https://${name}`
}
