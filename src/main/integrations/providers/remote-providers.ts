import type { TrackerParams } from '@shared/issues'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import type { IssueTrackerProvider } from '../contracts/issue-tracker'
import type { SourceControlProvider } from '../contracts/source-control'
import type { SourceControlHost } from '../remotes/parse-remote'

/** Asynchronous, so that a client is loaded only when a project uses it. */
type Open<Provider> = (account: ProviderCredential, params: TrackerParams) => Promise<Provider>

export interface RemoteProviders {
  trackers: Record<'github' | 'jira' | 'linear', Open<IssueTrackerProvider>>
  sourceControl: Record<SourceControlHost, Open<SourceControlProvider>>
}

/** How the trackers and source control outside this machine are reached. */
export const remoteProviders: RemoteProviders = {
  trackers: {
    github: async (account, params) =>
      new (await import('../github/github-projects-tracker')).GitHubProjectsTracker(account, params),
    jira: async (account, params) => new (await import('../jira/jira-tracker')).JiraTracker(account, params),
    linear: async (account, params) => new (await import('../linear/linear-tracker')).LinearTracker(account, params),
  },
  sourceControl: {
    github: missing('pull requests on GitHub'),
    gitlab: missing('merge requests on GitLab'),
    'bitbucket-cloud': missing('pull requests on Bitbucket Cloud'),
    'azure-devops': missing('pull requests on Azure DevOps'),
  },
}

function missing(what: string): () => never {
  return () => {
    throw new Error(`This version of Ivra cannot work with ${what} yet`)
  }
}
