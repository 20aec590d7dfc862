import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { hostOf, publicHosts } from '../public-hosts'

export function withScheme(address: string): string {
  return /^https?:\/\//i.test(address) ? address : `https://${address}`
}

/** The address of a Jira site, from that of any of its pages. */
export function normalizeJiraSite(address: string): string {
  const url = withScheme(address.trim())
  return URL.canParse(url) ? new URL(url).origin : url
}

/** The host alone, however often a scheme was pasted in front of it. */
export function normalizeGitLabHost(address: string): string {
  return address.replace(/^(https?:\/\/)+/i, '').replace(/\/+$/, '') || hostOf(publicHosts().gitlab)
}

/** The web address of the only server that may get the account's token. */
export function serverOf(provider: 'github' | 'gitlab', { baseUrl }: ProviderCredential): string {
  const { githubWeb, gitlab } = publicHosts()
  return baseUrl || (provider === 'github' ? githubWeb : gitlab)
}
