import { errorMessageOf } from '@shared/error-message'
import { AuthMethod, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { azureHeaders, azureStatusOf } from '../azure-devops/authorization'
import { githubRestRoot } from '../github/rest-root'
import { ApiClient } from '../http/api-client'
import type { ApiAnswer } from '../http/api-error'
import type { ProviderFamily } from '../oauth/oauth-providers'
import { publicHosts } from '../public-hosts'
import { withScheme } from './base-url'

export interface ConnectionTest {
  success: boolean
  message: string
  username: string
  accountId: string
}

/** Asks the provider who the credential's token belongs to. Every problem is an answer, never an error. */
export async function testProviderConnection(
  family: ProviderFamily,
  credential: ProviderCredential,
  fetchFn: typeof fetch,
): Promise<ConnectionTest> {
  const question = QUESTIONS[family](credential)
  if (typeof question === 'string') return failure(question)
  // Copied along from a page or a chat, often unseen. No header can carry it.
  if (/[^\x20-\x7e]/.test(credential.token)) {
    return failure('The token contains a character that does not belong there. Copy the token again.')
  }
  const { service, url, authorization, headers, query, statusOf, read } = question
  const api = new ApiClient({
    name: `${service} API`,
    root: url,
    headers: { Accept: 'application/json', Authorization: authorization, ...headers },
    secrets: [credential.token],
    statusOf,
    fetchFn,
  })
  try {
    const answer = await api.send(url, query ? { method: 'POST', json: { query } } : {})
    if (answer.status >= 300) return failure(`${service} API returned ${answer.status}`)
    const account = read(api.parse<Answer>(answer))
    if (!account) return failure(`${service} API returned no viewer data`)
    const { name, username, accountId } = account
    return { success: true, message: `Authenticated as ${name}`, username: username || '', accountId: accountId || '' }
  } catch (error) {
    return failure(`Connection failed: ${errorMessageOf(error)}`)
  }
}

interface Question {
  service: string
  url: string
  authorization: string
  headers?: Record<string, string>
  /** A GraphQL query; without one the request is a GET. */
  query?: string
  /** For a service that refuses a token with a status of its own. */
  statusOf?(answer: ApiAnswer): number
  read(answer: Answer): { name: string; username?: string; accountId?: string } | undefined
}

/** The fields of the services' answers that are used here. */
type Answer = Record<string, string | undefined> & {
  data?: { viewer?: { id?: string; displayName?: string } }
}

/** Each provider's request, or an error message when the credential is incomplete. */
const QUESTIONS: Record<ProviderFamily, (credential: ProviderCredential) => Question | string> = {
  github: ({ baseUrl, token }) => ({
    service: 'GitHub',
    url: `${githubRestRoot(baseUrl)}/user`,
    authorization: `Bearer ${token}`,
    headers: { Accept: 'application/vnd.github+json' },
    read: ({ login }) => ({ name: `${login}`, username: login, accountId: login }),
  }),

  jira: ({ authMethod, baseUrl, cloudId, token, username }) => {
    if (authMethod === AuthMethod.OAUTH) {
      if (!token) return 'OAuth access token is missing'
      if (!cloudId) return 'Jira cloud ID is missing'
      return {
        service: 'Jira',
        url: `${publicHosts().atlassianApi}/ex/jira/${encodeURIComponent(cloudId)}/rest/api/3/myself`,
        authorization: `Bearer ${token}`,
        read: ({ accountId, displayName, emailAddress }) => ({
          name: `${displayName} (OAuth)`,
          username: emailAddress,
          accountId,
        }),
      }
    }
    if (!baseUrl) return 'Jira site URL is required'
    if (!username) return 'Email address is required'
    return {
      service: 'Jira',
      url: `${withScheme(baseUrl).replace(/\/$/, '')}/rest/api/3/myself`,
      authorization: `Basic ${Buffer.from(`${username}:${token}`).toString('base64')}`,
      read: ({ accountId, displayName, emailAddress }) => ({
        name: `${displayName}`,
        username: emailAddress || username,
        accountId,
      }),
    }
  },

  gitlab: ({ baseUrl, token }) => ({
    service: 'GitLab',
    url: `${(baseUrl || publicHosts().gitlab).replace(/\/$/, '')}/api/v4/user`,
    authorization: `Bearer ${token}`,
    read: ({ name, username }) => ({ name: `${name} (${username})`, username }),
  }),

  'bitbucket-cloud': ({ token }) => ({
    service: 'Bitbucket',
    url: `${publicHosts().bitbucketApi}/2.0/user`,
    authorization: `Bearer ${token}`,
    read: ({ display_name, username }) => ({ name: `${display_name}`, username }),
  }),

  'azure-devops': (credential) => ({
    service: 'Azure DevOps',
    url: `${publicHosts().azureDevOpsProfile}/_apis/profile/profiles/me?api-version=7.1`,
    authorization: azureHeaders(credential).Authorization,
    headers: azureHeaders(credential),
    statusOf: azureStatusOf,
    read: ({ displayName, emailAddress }) => ({ name: `${displayName}`, username: emailAddress || displayName }),
  }),

  linear: ({ authMethod, token }) => ({
    service: 'Linear',
    url: `${publicHosts().linearApi}/graphql`,
    authorization: authMethod === AuthMethod.OAUTH ? `Bearer ${token}` : token,
    query: '{ viewer { id name email displayName } }',
    read({ data }) {
      const viewer = data?.viewer
      return viewer && { name: `${viewer.displayName}`, username: viewer.displayName, accountId: viewer.id }
    },
  }),
}

function failure(message: string): ConnectionTest {
  return { success: false, message, username: '', accountId: '' }
}
