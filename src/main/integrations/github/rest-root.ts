import { publicHosts } from '../public-hosts'

/** Where the REST API of a GitHub server begins; a credential of the public one has no base URL, or its web address. */
export function githubRestRoot(baseUrl: string): string {
  const { githubApi, githubWeb } = publicHosts()
  const server = baseUrl.replace(/\/+$/, '')
  return server === '' || server === githubWeb ? githubApi : `${server}/api/v3`
}
