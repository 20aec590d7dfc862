import { githubRestRoot } from '../github/rest-root'
import { describeNetworkError } from '../http/network-error'
import { publicHosts } from '../public-hosts'
import type { SourceControlHost } from './parse-remote'

interface RemoteRepository {
  provider: SourceControlHost
  owner: string
  repo: string
  token: string
  /** The server of the account that the token belongs to. */
  baseUrl: string
}

/** Tries to read a repository through its provider's API. */
export async function probeRemoteAccess(
  fetchFn: typeof fetch,
  remote: RemoteRepository,
): Promise<{ ok: boolean; error: string }> {
  const { provider, token } = remote
  try {
    const response = await fetchFn(repositoryUrl(remote), {
      headers: {
        Authorization: `Bearer ${token}`,
        ...(provider === 'github' && { Accept: 'application/vnd.github+json' }),
      },
    })
    return response.ok ? { ok: true, error: '' } : { ok: false, error: `${provider} API returned ${response.status}` }
  } catch (error) {
    return { ok: false, error: describeNetworkError(error) || 'Access check failed' }
  }
}

function repositoryUrl({ provider, owner, repo, baseUrl }: RemoteRepository): string {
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
