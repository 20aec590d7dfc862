import type { SourceControlKind } from '@shared/issues'
import { hostOf, publicHosts } from '../public-hosts'
import { pathOnHost, withoutLogin } from './remote-url'

export type SourceControlHost = Exclude<SourceControlKind, 'local'>

export interface ParsedRemote {
  provider: SourceControlHost
  /** As the remote names it. */
  host: string
  /** The path before the repository's name: the groups on GitLab, "organisation/project" on Azure DevOps. */
  owner: string
  repo: string
}

/** The base URLs of the user's own servers. */
interface ConfiguredHosts {
  github?: string
  gitlab?: string
}

const OWNER_AND_REPO = /^([^/]+)\/([^/]+)$/
const GROUPS_AND_REPO = /^(.+)\/([^/]+)$/
const AZURE_WEB = /^([^/]+\/[^/]+)\/_git\/([^/]+)$/
const AZURE_SSH = /^v3\/([^/]+\/[^/]+)\/([^/]+)$/

/** Tells from its address alone which service a remote belongs to. */
export function parseRemote(url: string, configuredHosts: ConfiguredHosts = {}): ParsedRemote | undefined {
  const hosts = publicHosts()
  const forms: [SourceControlHost, string | undefined, RegExp][] = [
    ['github', hosts.githubWeb, OWNER_AND_REPO],
    ['gitlab', hosts.gitlab, GROUPS_AND_REPO],
    ['github', configuredHosts.github, OWNER_AND_REPO],
    ['gitlab', configuredHosts.gitlab, GROUPS_AND_REPO],
    ['bitbucket-cloud', hosts.bitbucketWeb, OWNER_AND_REPO],
    ['azure-devops', hosts.azureDevOps, AZURE_WEB],
    ['azure-devops', hosts.azureDevOpsSsh, AZURE_SSH],
    ['azure-devops', hosts.azureDevOpsLegacySsh, AZURE_SSH],
  ]
  for (const [provider, address, form] of forms) {
    const host = hostOf(address ?? '')
    const [, owner, repo] = (host && form.exec(pathOnHost(url, host) ?? '')) || []
    if (owner && repo) return { provider, host, owner, repo }
  }
  return parseLegacyAzureRemote(url, hostOf(hosts.azureDevOpsLegacy))
}

/** Each older organisation has a host of its own. */
function parseLegacyAzureRemote(url: string, domain: string): ParsedRemote | undefined {
  const organisation = /^https?:\/\/([\w-]+)\./i.exec(withoutLogin(url))?.[1]
  const host = `${organisation}.${domain}`
  const [, project, repo] = /^([^/]+)\/_git\/([^/]+)$/.exec(pathOnHost(url, host) ?? '') ?? []
  return project && repo ? { provider: 'azure-devops', host, owner: `${organisation}/${project}`, repo } : undefined
}
