export const GITHUB_HOST = 'github.com'

/** The providers that can be self-hosted, with their public hosts. */
export const PUBLIC_HOSTS = { github: GITHUB_HOST, gitlab: 'gitlab.com' }
export type HostProvider = keyof typeof PUBLIC_HOSTS

/** For a credential, by the host as typed; the public host needs none. */
export function baseUrlOf(provider: HostProvider, host: string): string | undefined {
  const name = withoutScheme(host.trim().toLowerCase())
  return name === '' || name === PUBLIC_HOSTS[provider] ? undefined : `https://${name}`
}

/** Empty for a provider that has neither a base URL nor a public host. */
export function displayHost(provider: string, baseUrl = ''): string {
  return withoutScheme(baseUrl) || (PUBLIC_HOSTS[provider as HostProvider] ?? '')
}

const withoutScheme = (address: string) => address.replace(/^https?:\/\//i, '').replace(/\/+$/, '')
