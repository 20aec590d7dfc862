import { errorMessageOf } from '@shared/error-message'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { azureHeaders, azureStatusOf } from '../azure-devops/authorization'
import { githubRestRoot } from '../github/rest-root'
import { ApiClient } from '../http/api-client'
import { localhostTolerantFetch } from '../http/service-fetch'
import { publicHosts } from '../public-hosts'
import type { SourceControlHost } from './parse-remote'

interface RemoteRepository {
  provider: SourceControlHost
  owner: string
  repo: string
  account: ProviderCredential
}

/** Tries to read a repository through its provider's API. */
export async function probeRemoteAccess(remote: RemoteRepository): Promise<{ ok: boolean; error: string }> {
  const { provider, account } = remote
  const headers = {
    Authorization: `Bearer ${account.token}`,
    ...(provider === 'github' && { Accept: 'application/vnd.github+json' }),
  }
  const url = repositoryUrl(remote)
  const api = new ApiClient({
    name: `${provider} API`,
    root: url,
    fetchFn: localhostTolerantFetch,
    ...(provider === 'azure-devops' ? { headers: azureHeaders(account), statusOf: azureStatusOf } : { headers }),
  })
  try {
    const { status } = await api.send(url)
    return status < 300 ? { ok: true, error: '' } : { ok: false, error: `${provider} API returned ${status}` }
  } catch (error) {
    return { ok: false, error: errorMessageOf(error) }
  }
}

function repositoryUrl({ provider, owner, repo, account: { baseUrl } }: RemoteRepository): string {
  const hosts = publicHosts()
  switch (provider) {
    case 'github':
      return `${githubRestRoot(baseUrl)}/repos/${owner}/${repo}`
    case 'gitlab': {
      const server = (baseUrl || hosts.gitlab).replace(/\/+$/, '')
      return `${server}/api/v4/projects/${encodeURIComponent(`${owner}/${repo}`)}`
    }
    case 'bitbucket-cloud':
      return `${hosts.bitbucketApi}/2.0/repositories/${owner}/${repo}`
    case 'azure-devops':
      return `${hosts.azureDevOps}/${owner}/_apis/git/repositories/${repo}?api-version=7.1`
  }
}
