/*
 * Binds one account's token to a small set of GitHub calls that the provisioning steps share. REST
 * answers are handed back whatever their status, to be tested with isSuccess, while `graphql` does
 * its own checks and returns only the data.
 */
import { type ApiAnswer, ApiClient, githubGraphqlUrl, githubRestRoot, localhostTolerantFetch } from '@main/integrations'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'

export type DemoGitHub = ReturnType<typeof connectGitHub>

/** The requests of the provisioning steps. Each step words its own errors, so `get` and `post` answer any status. */
export function connectGitHub(account: ProviderCredential | undefined) {
  if (!account?.token) throw new Error('No GitHub credential available')
  const root = githubRestRoot(account.baseUrl)
  const api = new ApiClient({
    name: 'GitHub API',
    root,
    headers: { Authorization: `Bearer ${account.token}`, Accept: 'application/vnd.github+json' },
    fetchFn: localhostTolerantFetch,
  })

  return {
    root,
    get: (path: string) => api.send(path),
    post: (path: string, json: object) => api.send(path, { method: 'POST', json }),
    parse: <T>(answer: ApiAnswer) => api.parse<T>(answer),
    // For error messages and logs, which should quote an answer only in its redacted form.
    bodyOf: (answer: ApiAnswer) => api.redact(answer.body),

    async graphql<T>(query: string, variables: object = {}): Promise<T> {
      const answer = await api.send(githubGraphqlUrl(root), { method: 'POST', json: { query, variables } })
      if (!isSuccess(answer)) throw new Error(`GitHub GraphQL request failed: ${answer.status}`)
      const { data, errors } = api.parse<{ data: T; errors?: unknown[] }>(answer)
      // GraphQL reports a failed query in the body, often with status 200, so the status check
      // above would miss it. One error is enough to throw, even if partial data came along.
      if (errors?.length) throw new Error(`GitHub GraphQL errors: ${api.redact(JSON.stringify(errors))}`)
      return data
    },
  }
}

export const isSuccess = ({ status }: ApiAnswer) => status >= 200 && status < 300
