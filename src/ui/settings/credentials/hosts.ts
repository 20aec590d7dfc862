import { GITHUB_HOST, type RemoteTrackerKind, TRACKERS } from '@shared/trackers'

/** The providers that can be self-hosted, with their public hosts. */
export const PUBLIC_HOSTS = { github: GITHUB_HOST, gitlab: 'gitlab.com' }
export type HostProvider = keyof typeof PUBLIC_HOSTS

export type AccountProvider = RemoteTrackerKind | HostProvider

/** The services that the settings have a form for. */
export const ACCOUNT_NAMES: Record<AccountProvider, string> = {
  github: TRACKERS.github.name,
  gitlab: 'GitLab',
  jira: TRACKERS.jira.name,
  linear: TRACKERS.linear.name,
}

/** For a credential, by the host as typed, or the address of any page there; the public host needs none. */
export function baseUrlOf(provider: HostProvider, host: string): string | undefined {
  const [name = '', ...path] = withoutScheme(host.trim()).split('/')
  if (name === '' || name.toLowerCase() === PUBLIC_HOSTS[provider]) return undefined
  // GitLab may be installed under a path.
  return `https://${[name.toLowerCase(), ...path].join('/')}`
}

/** Empty for a provider that has neither a base URL nor a public host. */
export function displayHost(provider: string, baseUrl = ''): string {
  return withoutScheme(baseUrl) || (PUBLIC_HOSTS[provider as HostProvider] ?? '')
}

const withoutScheme = (address: string) => address.replace(/^https?:\/\//i, '').replace(/\/+$/, '')
