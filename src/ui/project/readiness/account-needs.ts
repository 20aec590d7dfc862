import type { Credentials, ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { GITHUB_HOST, type RemoteTrackerKind } from '@shared/trackers'

/** The accounts that a project can use, and those that it lacks. */
export interface AccountNeeds {
  needsTrackerCredential: boolean
  needsScmCredential: boolean
  /** Whether there is an account for each tracker. */
  trackerCredentialStatus: Record<RemoteTrackerKind, boolean>
  /** The tracker's account is the project's own. */
  hasPerRepoToken: boolean
}

interface AccountSources {
  credentials: Credentials | undefined
  projectId: string
  trackerProvider: string | null
  /** Of the repository's remote. */
  scmProvider: string | null
}

/** The settings have a form for these only. Demanding an account of another host would lock the project for good. */
export const CONNECTABLE_HOSTS = ['github', 'gitlab']

export function accountNeeds({ credentials, projectId, trackerProvider, scmProvider }: AccountSources): AccountNeeds {
  const has = (provider: string) => !!credentialFor(credentials, provider, projectId)?.token
  const isConnectable = !!scmProvider && CONNECTABLE_HOSTS.includes(scmProvider)
  return {
    needsTrackerCredential: !!trackerProvider && trackerProvider !== 'local' && !has(trackerProvider),
    // Pull requests belong to the remote's host, also with another service's tracker.
    needsScmCredential: !!trackerProvider && isConnectable && !has(scmProvider),
    trackerCredentialStatus: { github: has('github'), jira: has('jira'), linear: has('linear') },
    hasPerRepoToken: !!trackerProvider && !!credentials?.providers[ownKey(trackerProvider, projectId)]?.token,
  }
}

/** The host of the pages of the project's issues. */
export function gitHubHostFor(credentials: Credentials | undefined, projectId: string): string {
  const { baseUrl = '' } = credentialFor(credentials, 'github', projectId) ?? {}
  return baseUrl.replace(/^https?:\/\//i, '').replace(/\/+$/, '') || GITHUB_HOST
}

/** The project's own account, else that of the whole application. */
function credentialFor(
  credentials: Credentials | undefined,
  provider: string,
  projectId: string,
): ProviderCredential | undefined {
  const own = credentials?.providers[ownKey(provider, projectId)]
  return own?.token ? own : credentials?.providers[provider]
}

const ownKey = (provider: string, projectId: string) => `${provider}:repo:${projectId}`
