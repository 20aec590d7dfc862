import { AzureDevOpsSCM } from '@main/integrations/azure-devops/azure-devops-source-control'
import { BitbucketCloudSCM } from '@main/integrations/bitbucket/bitbucket-cloud-source-control'
import { GitHubSCM } from '@main/integrations/github/github-source-control'
import { GitLabSCM } from '@main/integrations/gitlab/gitlab-source-control'
import { startAzureDevOps } from './azure-devops-stand-in'
import { startBitbucket } from './bitbucket-stand-in'
import { startGitHubWithPulls } from './github-pulls-stand-in'
import { startGitLab } from './gitlab-stand-in'
import type { HostedRepository } from './hosted-repository'
import { replacePublicHosts } from './public-hosts'
import { withClient } from './remote-trackers'

/** Starts each host's stand-in with an empty repository; its `open` gives a source control that is connected to it. */
export const remoteHosts = {
  github: async () => withClient(await startGitHubWithPulls(), GitHubSCM),
  async gitlab() {
    const gitlab = await startGitLab()
    replacePublicHosts({ gitlab: gitlab.url })
    return withClient({ ...gitlab, credential: { token: gitlab.credential.token } }, GitLabSCM)
  },
  async 'azure-devops'() {
    const azure = await startAzureDevOps()
    replacePublicHosts({ azureDevOps: azure.url })
    return withClient(azure, AzureDevOpsSCM)
  },
  async 'bitbucket-cloud'() {
    const bitbucket = await startBitbucket()
    replacePublicHosts({ bitbucketApi: bitbucket.url })
    return withClient(bitbucket, BitbucketCloudSCM)
  },
}

/** Options for `open`: the client does not pause while it waits for a merge. */
export const WITHOUT_PAUSES = { transport: { wait: async () => {} } }

/** Creates `main` and a branch with one more commit, and opens a pull request for that. */
export function addPullRequest(hosted: HostedRepository, fields: Parameters<HostedRepository['open']>[0]) {
  const main = hosted.headOf('main') ?? hosted.commit('main', undefined, [{ path: 'a.txt', content: 'a\n' }], 'Start')
  hosted.commit(fields.head, main, [{ path: 'new.txt', content: 'new\n' }], 'Add')
  return hosted.open({ title: 'New text', ...fields })
}
