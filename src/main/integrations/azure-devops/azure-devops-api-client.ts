import type { TrackerParams } from '@shared/issues'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { ApiClient, type ApiRequest, type Transport } from '../http/api-client'
import { pathSegment } from '../http/path-segment'
import { publicHosts } from '../public-hosts'
import { azureHeaders, azureStatusOf } from './authorization'

interface Identity {
  id: string
  customDisplayName?: string
  providerDisplayName: string
}

/** Requests about one git repository in Azure DevOps. */
export class AzureDevOpsApiClient {
  readonly #api: ApiClient
  readonly #params: TrackerParams

  constructor(account: ProviderCredential, params: TrackerParams, transport: Transport) {
    this.#params = params
    this.#api = new ApiClient({
      name: 'Azure DevOps API',
      root: publicHosts().azureDevOps,
      headers: { ...azureHeaders(account), 'Content-Type': 'application/json', Accept: 'application/json' },
      secrets: [account.token],
      statusOf: azureStatusOf,
      ...transport,
    })
  }

  /** `path` is relative to the repository, for example "/pullrequests". */
  async restRequest<T = void>(path: string, request: ApiRequest = {}): Promise<T> {
    return this.#api.json(this.#repositoryPath(path), withApiVersion(request))
  }

  /** Does not parse the answer, which may be a file's content. */
  async exists(path: string, request: ApiRequest): Promise<boolean> {
    const answer = await this.#api.send(this.#repositoryPath(path), withApiVersion(request))
    return answer.status !== 404 && Boolean(this.#api.check(answer))
  }

  /** Reads the owner of the token. */
  async readIdentity(): Promise<Identity> {
    const path = `/${segmentOf(this.#params.scm_organization)}/_apis/connectionData`
    // This resource exists only as a preview.
    const query = { 'api-version': '7.1-preview.1' }
    return (await this.#api.json<{ authenticatedUser: Identity }>(path, { query })).authenticatedUser
  }

  #repositoryPath(path: string): string {
    const { scm_organization, scm_project, repo } = this.#params
    return `/${segmentOf(scm_organization)}/${segmentOf(scm_project)}/_apis/git/repositories/${segmentOf(repo)}${path}`
  }
}

function withApiVersion(request: ApiRequest): ApiRequest {
  return { ...request, query: { ...request.query, 'api-version': '7.1' } }
}

/** Names may hold spaces, and those taken from a remote's address are encoded already. */
function segmentOf(name = ''): string {
  return pathSegment(name.replace(/(%[\da-f]{2})+/gi, decodeURIComponent))
}
