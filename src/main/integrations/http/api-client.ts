import { setTimeout as sleep } from 'node:timers/promises'
import { type ApiAnswer, ApiError, describeBody, isWebPage } from './api-error'
import { describeNetworkError } from './network-error'
import { serviceFetch } from './service-fetch'

/** A longer wait would look like a hang, so the rate limit is reported instead. */
const MAX_RETRY_WAIT_MS = 60_000

/** The functions with which a client sends requests and waits between them. */
export interface Transport {
  fetchFn: typeof fetch
  /** Waits before a retry, or between the polls of a running merge. */
  wait(ms: number): Promise<unknown>
}

/** The transport defaults to `serviceFetch` and real pauses. */
interface ApiClientOptions extends Partial<Transport> {
  /** Begins every error message, for example "GitHub API". */
  name: string
  /** Paths are appended to it. An absolute address must have the same origin. */
  root: string
  /** Sent with every request, `Authorization` among them. */
  headers?: Record<string, string>
  /** Removed from error messages, besides the credentials in `Authorization`. */
  secrets?: string[]
  /** The number of retries after status 429; 0 by default. */
  maxRetries?: number
  /** For a service that reports an expired token or a rate limit with a status of its own. */
  statusOf?(answer: ApiAnswer): number
}

export interface ApiRequest {
  method?: string
  /** Replace the client's headers of the same name. */
  headers?: Record<string, string>
  /** Appended to the address, a list as one parameter for each value; undefined values are left out. */
  query?: Record<string, string | number | number[] | undefined>
  /** Sent as JSON, with its content type. */
  json?: unknown
  /** Any other body: text, bytes, `FormData` or `URLSearchParams`. */
  body?: RequestInit['body']
  signal?: AbortSignal
}

/** Requests to one outside service. Its errors say what to do and never hold the token, so they are safe to log. */
export class ApiClient {
  readonly #options: ApiClientOptions
  readonly #secrets: string[]

  constructor(options: ApiClientOptions) {
    this.#options = options
    const credentials = options.headers?.Authorization?.replace(/^(Bearer|Basic) /, '') ?? ''
    // Replacing a text of a few letters would only garble the message.
    this.#secrets = [credentials, ...(options.secrets ?? [])]
      .map((text) => text.trim())
      .filter((text) => text.length > 4)
  }

  /** The parsed body; undefined when a write is answered without one. Throws an `ApiError` for a failure status. */
  async json<T = void>(path: string, request?: ApiRequest): Promise<T> {
    return this.parse(await this.#succeed(path, request))
  }

  /** For answers in plain text, such as diffs. */
  async text(path: string, request?: ApiRequest): Promise<string> {
    const answer = await this.#succeed(path, request)
    if (isWebPage(answer)) throw this.#unexpected(answer)
    return answer.body
  }

  /** Answers whatever the status is, for callers that need it or the headers. Continue with `check` and `parse`. */
  async send(path: string, request: ApiRequest = {}): Promise<ApiAnswer> {
    const { name, maxRetries = 0, wait = sleep } = this.#options
    for (let attempt = 1; ; attempt++) {
      const answer = await this.#sendOnce(path, request)
      if (answer.status !== 429 || maxRetries === 0) return answer
      const waitMs = retryWaitMs(answer, attempt)
      if (attempt > maxRetries || waitMs > MAX_RETRY_WAIT_MS) {
        const attempts = attempt === 1 ? '1 attempt' : `${attempt} attempts`
        throw new ApiError(`${name} rate limited after ${attempts}`, { ...answer, body: '' })
      }
      await wait(waitMs)
    }
  }

  /** Throws an `ApiError` unless the status is 2xx. */
  check(answer: ApiAnswer, summary = `${this.#options.name} returned ${answer.status}`): ApiAnswer {
    if (answer.status >= 200 && answer.status < 300) return answer
    throw new ApiError(summary, this.#redacted(answer))
  }

  parse<T>(answer: ApiAnswer): T {
    if (answer.body === '' && answer.status !== 200) return undefined as T
    try {
      return JSON.parse(answer.body)
    } catch {
      throw this.#unexpected(answer)
    }
  }

  /** For text from an answer that goes into an error message. */
  redact(text: string): string {
    return this.#secrets.reduce((redacted, secret) => redacted.replaceAll(secret, '[redacted]'), text)
  }

  async #succeed(path: string, request?: ApiRequest): Promise<ApiAnswer> {
    return this.check(await this.send(path, request))
  }

  async #sendOnce(path: string, { method = 'GET', query, json, body, ...request }: ApiRequest): Promise<ApiAnswer> {
    const { name, root, fetchFn = serviceFetch, statusOf } = this.#options
    if (!URL.canParse(root)) {
      const [server = root] = /^\w+:\/\/[^/]*/.exec(root) ?? []
      throw new Error(this.redact(`"${server}" is not a valid address. Check the server address of the account.`))
    }
    const url = withQuery(/^https?:/i.test(path) ? path : `${root}${path}`, query)
    try {
      // Addresses also come from answers, such as the link to the next page.
      if (new URL(url).origin !== new URL(root).origin)
        throw new Error('The address is not on the server of the account')
      const headers = new Headers(json === undefined ? {} : { 'Content-Type': 'application/json' })
      for (const [header, value] of [this.#options.headers, request.headers].flatMap((set) =>
        Object.entries(set ?? {}),
      )) {
        headers.set(header, value)
      }
      const content = json === undefined ? body : JSON.stringify(json)
      const response = await fetchFn(url, { method, headers, body: content, signal: request.signal })
      const text = await (response.ok ? response.text() : response.text().catch(() => ''))
      const answer = { status: response.status, headers: response.headers, body: text }
      return { ...answer, status: statusOf?.(answer) ?? answer.status }
    } catch (error) {
      // No `cause`: fetch quotes a malformed header, token included, and causes are logged.
      throw new Error(this.redact(`${name} ${method} ${url} failed: ${describeNetworkError(error)}`))
    }
  }

  #redacted(answer: ApiAnswer): ApiAnswer {
    return { ...answer, body: this.redact(answer.body) }
  }

  #unexpected(answer: ApiAnswer): Error {
    const body = describeBody(this.#redacted(answer)) || 'an empty answer'
    return new Error(
      `${this.#options.name} sent something else than the expected data: ${body} — ` +
        'Check the server address of the account, and whether a proxy wants you to sign in.',
    )
  }
}

function withQuery(url: string, query: ApiRequest['query'] = {}): string {
  const pairs = Object.entries(query).flatMap(([name, value]) =>
    [value ?? []].flat().map((each) => `${name}=${encodeURIComponent(each)}`),
  )
  return pairs.length === 0 ? url : `${url}${url.includes('?') ? '&' : '?'}${pairs.join('&')}`
}

/** A `Retry-After` that is a date counts as none. */
function retryWaitMs({ headers }: ApiAnswer, attempt: number): number {
  const seconds = headers.get('retry-after') ?? ''
  return /^\d+$/.test(seconds) ? Number(seconds) * 1000 : Math.min(1000 * 2 ** (attempt - 1), 30_000)
}
