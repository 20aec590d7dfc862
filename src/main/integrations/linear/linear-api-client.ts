import { AuthMethod, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { ApiClient, type Transport } from '../http/api-client'
import type { ApiAnswer } from '../http/api-error'
import { publicHosts } from '../public-hosts'

/** Larger pages of issues exceed Linear's limit for the complexity of a query. */
const PAGE_SIZE = 50

/** GraphQL variables by name, each with its type and value. */
export type Variables = Record<string, [type: string, value: unknown]>

export interface ListQuery<T> {
  /** The field that holds the list, for example "team(id: $teamId)". Without it the list is a root field. */
  parent?: string
  field: string
  filter?: string
  selection: string
  /** Linear charges for every entry that a page could hold, nested lists included. */
  pageSize?: number
  /** Begins with the entry that changed last, by default with the newest. */
  orderBy?: 'updatedAt'
  /** Whether to read another page. By default all are read. */
  needsMore?(found: T[]): boolean
}

interface Connection<T> {
  nodes: T[]
  pageInfo: { hasNextPage: boolean; endCursor: string }
}

export class LinearApiClient {
  readonly #api: ApiClient
  readonly #transport: Transport

  constructor({ token, authMethod }: ProviderCredential, transport: Transport) {
    const headers = { Authorization: authMethod === AuthMethod.OAUTH ? `Bearer ${token}` : token }
    const root = publicHosts().linearApi
    this.#api = new ApiClient({ name: 'Linear API', root, headers, maxRetries: 3, statusOf, ...transport })
    this.#transport = transport
  }

  /** The value of one root field. */
  query<T>(field: string, variables: Variables): Promise<T> {
    return this.#send('query', field, variables)
  }

  /** `call` is a mutation with its arguments. Throws unless Linear confirms it. */
  async mutate<T>(call: string, variables: Variables, selection = ''): Promise<T> {
    const payload = await this.#send<T & { success: boolean }>(
      'mutation',
      `${call} { success ${selection} }`,
      variables,
    )
    if (!payload.success) throw new Error(`Linear did not carry out ${call.split('(')[0]}`)
    return payload
  }

  async list<T>(
    { parent, field, filter, selection, pageSize = PAGE_SIZE, orderBy, needsMore = () => true }: ListQuery<T>,
    variables: Variables = {},
  ): Promise<T[]> {
    const order = orderBy ? `, orderBy: ${orderBy}` : ''
    const args = `first: ${pageSize}, after: $after${order}${filter ? `, filter: { ${filter} }` : ''}`
    const list = `${field}(${args}) { nodes { ${selection} } pageInfo { hasNextPage endCursor } }`
    const entries: T[] = []
    let after: string | undefined
    do {
      const paged: Variables = { ...variables, after: ['String', after] }
      const { nodes, pageInfo } = parent
        ? (await this.query<{ page: Connection<T> }>(`${parent} { page: ${list} }`, paged)).page
        : await this.query<Connection<T>>(list, paged)
      entries.push(...nodes)
      after = pageInfo.hasNextPage ? pageInfo.endCursor : undefined
    } while (after && needsMore(entries))
    return entries
  }

  /** Stores a file and gives its address. */
  async upload(bytes: Buffer<ArrayBuffer>, filename: string, contentType: string): Promise<string> {
    type Target = { uploadUrl: string; assetUrl: string; headers: { key: string; value: string }[] }
    const { uploadFile } = await this.mutate<{ uploadFile: Target | null }>(
      'fileUpload(contentType: $contentType, filename: $filename, size: $size)',
      { contentType: ['String!', contentType], filename: ['String!', filename], size: ['Int!', bytes.length] },
      'uploadFile { uploadUrl assetUrl headers { key value } }',
    )
    if (!uploadFile) throw new Error('Linear gave no address for the upload')

    // The storage is another host, which gets no token: the signature in the query authorises the upload.
    const { uploadUrl, assetUrl } = uploadFile
    const secrets = [new URL(uploadUrl).search]
    const storage = new ApiClient({ name: 'Linear file upload', root: uploadUrl, secrets, ...this.#transport })
    const headers = {
      'Content-Type': contentType,
      ...Object.fromEntries(uploadFile.headers.map(({ key, value }) => [key, value])),
    }
    const answer = await storage.send(uploadUrl, { method: 'PUT', headers, body: bytes })
    storage.check(answer, `Linear file upload PUT failed (${answer.status})`)
    return assetUrl
  }

  async #send<T>(operation: 'query' | 'mutation', field: string, typed: Variables): Promise<T> {
    const entries = Object.entries(typed)
    const declarations = entries.map(([name, [type]]) => `$${name}: ${type}`).join(', ')
    const query = `${operation}(${declarations}) { ${field} }`
    const variables = Object.fromEntries(entries.map(([name, [, value]]) => [name, value]))
    const { data, errors } = await this.#api.json<{ data?: Record<string, T> | null; errors?: { message: string }[] }>(
      '/graphql',
      { method: 'POST', json: { query, variables } },
    )
    if (errors?.length) {
      throw new Error(this.#api.redact(`Linear GraphQL errors: ${errors.map(({ message }) => message).join(', ')}`))
    }
    const [value] = Object.values(data ?? {})
    if (!value) throw new Error('Linear API returned no data')
    return value
  }
}

/** Linear reports its rate limit as a bad request. */
function statusOf({ status, body }: ApiAnswer): number {
  return status === 400 && /"code"\s*:\s*"RATELIMITED"/.test(body) ? 429 : status
}
