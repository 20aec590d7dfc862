import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { withScheme } from '../credentials/base-url'
import { publicHosts } from '../public-hosts'

/** The root address of a GitHub server's REST API. For public GitHub, `baseUrl` is empty or its web address. */
export function githubRestRoot(baseUrl: string): string {
  const { githubApi, githubWeb } = publicHosts()
  const server = baseUrl.replace(/\/+$/, '')
  return server === '' || server === githubWeb ? githubApi : `${server}/api/v3`
}

export function githubGraphqlUrl(restRoot: string): string {
  return `${restRoot.replace(/\/api\/v3$/, '/api')}/graphql`
}

/** The web address of the account's server, or of public GitHub. */
export function githubWebRoot(account: ProviderCredential | undefined): string {
  return withScheme(account?.baseUrl || publicHosts().githubWeb).replace(/\/+$/, '')
}
