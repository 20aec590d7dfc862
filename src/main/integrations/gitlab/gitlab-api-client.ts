import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { serverOf, withScheme } from '../credentials/base-url'
import { ApiClient, type ApiRequest, type Transport } from '../http/api-client'
import { describeBody } from '../http/api-error'
import { entriesOfPages, PAGE_SIZE } from '../http/numbered-pages'

/** Requests to the GitLab server that an account belongs to. */
export class GitLabApiClient {
  readonly webUrl: string
  readonly apiUrl: string
  readonly projectPath: string
  /** "/projects/<encoded project path>" */
  readonly projectPrefix: string
  readonly #api: ApiClient

  constructor(account: ProviderCredential, projectPath: string, transport: Transport) {
    const encodedProjectPath = encodeURIComponent(projectPath)
    this.webUrl = withScheme(serverOf('gitlab', account)).replace(/\/+$/, '')
    this.apiUrl = `${this.webUrl}/api/v4`
    this.projectPath = projectPath
    this.projectPrefix = `/projects/${encodedProjectPath}`
    const headers = { Authorization: `Bearer ${account.token}`, 'Content-Type': 'application/json' }
    this.#api = new ApiClient({ name: 'GitLab API', root: this.apiUrl, headers, ...transport })
    const hasToken = Boolean(account.token)
    log('initialized', { host: this.webUrl, apiUrl: this.apiUrl, projectPath, encodedProjectPath, hasToken })
  }

  async restRequest<T = void>(path: string, request: ApiRequest = {}): Promise<T> {
    const route = `${request.method ?? 'GET'} ${this.apiUrl}${path}`
    log(route)
    const answer = await this.#api.send(path, request).catch((error) => {
      log(`${route} network error`, { error: errorMessageOf(error) })
      throw error
    })
    if (answer.status < 300) log(`${route} -> ${answer.status}`)
    else {
      const errorBody = describeBody({ ...answer, body: this.#api.redact(answer.body) })
      log(`${route} returned ${answer.status}`, { errorBody })
    }
    return this.#api.parse(this.#api.check(answer))
  }

  /** Every entry of a list, page by page. */
  entries<T>(path: string, query?: ApiRequest['query']): AsyncGenerator<T> {
    return entriesOfPages((page) => this.restRequest<T[]>(path, { query: { ...query, per_page: PAGE_SIZE, page } }))
  }
}

function log(message: string, data?: object): void {
  logger.debug('pr-flow', 'GitLabApiClient', message, data)
}
