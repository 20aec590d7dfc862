/*
 * Turns a fresh Atlassian token into the cloud id and the gateway address for calls to Jira, with
 * one request and no state kept.
 */
import { errorMessageOf } from '@shared/error-message'
import { ApiClient } from '../http/api-client'
import { ApiError } from '../http/api-error'
import { publicHosts } from '../public-hosts'

/** Finds the first site that an OAuth token can reach through Atlassian's gateway, or returns the error as text. */
export async function findJiraSite(
  token: string,
  fetchFn: typeof fetch,
): Promise<{ cloudId: string; baseUrl: string } | string> {
  const root = publicHosts().atlassianApi
  const headers = { Authorization: `Bearer ${token}`, Accept: 'application/json' }
  const api = new ApiClient({ name: 'Atlassian', root, headers, fetchFn })
  try {
    const [site] = await api.json<{ id: string }[]>('/oauth/token/accessible-resources')
    // An account without sites yields an empty list, so `site` is undefined here. For a site with
    // id `cloud-1`, the address below ends in `/ex/jira/cloud-1`.
    if (!site) return 'No accessible Jira sites found for this account'
    return { cloudId: site.id, baseUrl: `${root}/ex/jira/${site.id}` }
  } catch (error) {
    if (error instanceof ApiError) return `Failed to fetch accessible resources (${error.status})`
    return `Failed to fetch accessible resources: ${errorMessageOf(error)}`
  }
}
