import { setTimeout as sleep } from 'node:timers/promises'
import type { TrackerParams } from '@shared/issues'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import type { RemoteTrackerKind } from '@shared/trackers'
import type { IssueTrackerProvider } from '../contracts/issue-tracker'
import type { SourceControlProvider } from '../contracts/source-control'
import { localhostTolerantFetch, serviceFetch } from '../http/service-fetch'
import type { SourceControlHost } from '../remotes/parse-remote'

/** Asynchronous, so that a client is loaded only when a project uses it. */
type Open<Provider> = (account: ProviderCredential, params: TrackerParams) => Promise<Provider>

export interface RemoteProviders {
  trackers: Record<RemoteTrackerKind, Open<IssueTrackerProvider>>
  sourceControl: Record<SourceControlHost, Open<SourceControlProvider>>
}

const trackerTransport = { fetchFn: serviceFetch, wait: sleep }
const hostTransport = { fetchFn: localhostTolerantFetch, wait: sleep }

/** The clients of remote trackers and source controls, by provider. */
export const remoteProviders: RemoteProviders = {
  trackers: {
    github: async (account, params) =>
      new (await import('../github/github-projects-tracker')).GitHubProjectsTracker(account, params, trackerTransport),
    jira: async (account, params) =>
      new (await import('../jira/jira-tracker')).JiraTracker(account, params, trackerTransport),
    linear: async (account, params) =>
      new (await import('../linear/linear-tracker')).LinearTracker(account, params, trackerTransport),
  },
  sourceControl: {
    github: async (account, params) =>
      new (await import('../github/github-source-control')).GitHubSCM(account, params, hostTransport),
    gitlab: async (account, params) =>
      new (await import('../gitlab/gitlab-source-control')).GitLabSCM(account, params, hostTransport),
    'bitbucket-cloud': async (account, params) =>
      new (await import('../bitbucket/bitbucket-cloud-source-control')).BitbucketCloudSCM(
        account,
        params,
        hostTransport,
      ),
    'azure-devops': async (account, params) =>
      new (await import('../azure-devops/azure-devops-source-control')).AzureDevOpsSCM(account, params, hostTransport),
  },
}
