import type { SourceControlKind, TrackerKind } from '@shared/issues'
import { hostOf, publicHosts } from '../public-hosts'

export type ProviderFamily = Exclude<TrackerKind | SourceControlKind, 'local'>

interface TokenEndpoint {
  name: string
  /** The address of the public token server, for accounts that are not on a self-hosted one. */
  publicServer(): string
  tokenPath: string
  /** Requests are JSON instead of a form. */
  sendsJson?: boolean
  /** The client id and secret go into a Basic `Authorization` header. */
  usesBasicAuth?: boolean
  /** The answer's body is part of a failure's message. */
  quotesFailures?: boolean
  /** Must be repeated at each refresh. */
  refreshScope?: string
}

/** The user types a short code on the provider's page while Ivra polls (RFC 8628). */
export interface DeviceProvider extends TokenEndpoint {
  grant: 'device'
  flow: 'githubDeviceFlow' | 'gitlabDeviceFlow' | 'azureDevopsDeviceFlow'
  deviceCodePath: string
  scope: string
  canBeSelfHosted?: boolean
}

/** The user agrees in the browser, which returns to Ivra with an authorization code. */
export interface RedirectProvider extends TokenEndpoint {
  grant: 'code'
  flow: 'jiraAuthCodeFlow' | 'bitbucketCloudAuthCodeFlow' | 'linearAuthCodeFlow'
  usesPkce?: boolean
  authorization(): { page: string; query?: Record<string, string> }
}

export type OAuthProvider = DeviceProvider | RedirectProvider

/** The id of the Azure DevOps resource, with refresh tokens. */
const AZURE_DEVOPS_SCOPE = '499b84ac-1321-427f-aa17-267ca6975798/.default offline_access'

const JIRA_SCOPES = [
  'read:jira-work',
  'write:jira-work',
  'read:jira-user',
  'read:board-scope:jira-software',
  'read:sprint:jira-software',
  'write:sprint:jira-software',
  'read:project:jira',
  'read:issue-details:jira',
  'offline_access',
]

export const OAUTH_PROVIDERS: Record<ProviderFamily, OAuthProvider> = {
  github: {
    name: 'GitHub',
    grant: 'device',
    flow: 'githubDeviceFlow',
    publicServer: () => publicHosts().githubWeb,
    canBeSelfHosted: true,
    deviceCodePath: '/login/device/code',
    tokenPath: '/login/oauth/access_token',
    sendsJson: true,
    // Without "workflow", GitHub refuses pushes that change `.github/workflows`.
    scope: 'repo project read:org workflow',
  },
  gitlab: {
    name: 'GitLab',
    grant: 'device',
    flow: 'gitlabDeviceFlow',
    publicServer: () => publicHosts().gitlab,
    canBeSelfHosted: true,
    deviceCodePath: '/oauth/authorize_device',
    tokenPath: '/oauth/token',
    scope: 'api',
  },
  'azure-devops': {
    name: 'Azure DevOps',
    grant: 'device',
    flow: 'azureDevopsDeviceFlow',
    publicServer: () => publicHosts().microsoftIdentity,
    deviceCodePath: '/common/oauth2/v2.0/devicecode',
    tokenPath: '/common/oauth2/v2.0/token',
    scope: AZURE_DEVOPS_SCOPE,
    refreshScope: AZURE_DEVOPS_SCOPE,
  },
  jira: {
    name: 'Jira',
    grant: 'code',
    flow: 'jiraAuthCodeFlow',
    publicServer: () => publicHosts().atlassianAuthorization,
    tokenPath: '/oauth/token',
    sendsJson: true,
    quotesFailures: true,
    authorization: () => ({
      page: `${publicHosts().atlassianAuthorization}/authorize`,
      query: { audience: hostOf(publicHosts().atlassianApi), scope: JIRA_SCOPES.join(' '), prompt: 'consent' },
    }),
  },
  'bitbucket-cloud': {
    name: 'Bitbucket Cloud',
    grant: 'code',
    flow: 'bitbucketCloudAuthCodeFlow',
    publicServer: () => publicHosts().bitbucketWeb,
    tokenPath: '/site/oauth2/access_token',
    usesBasicAuth: true,
    usesPkce: true,
    authorization: () => ({ page: `${publicHosts().bitbucketWeb}/site/oauth2/authorize` }),
  },
  linear: {
    name: 'Linear',
    grant: 'code',
    flow: 'linearAuthCodeFlow',
    publicServer: () => publicHosts().linearApi,
    tokenPath: '/oauth/token',
    usesPkce: true,
    quotesFailures: true,
    authorization: () => ({
      page: `${publicHosts().linearWeb}/oauth/authorize`,
      query: { scope: 'read,write,issues:create,comments:create', prompt: 'consent' },
    }),
  },
}

/** The provider that a credential key belongs to: "github", or "github:repo:<project id>" for one project's own. */
export function familyOf(credentialKey: string): ProviderFamily | undefined {
  const [name = ''] = credentialKey.split(':', 1)
  return Object.hasOwn(OAUTH_PROVIDERS, name) ? (name as ProviderFamily) : undefined
}
