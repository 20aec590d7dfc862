import { randomBytes } from 'node:crypto'

export interface OAuthCallback {
  /** As it stands in the address: "jira", "linear", "bitbucket-cloud". */
  provider: string
  /** Empty when the sign-in was refused. */
  code: string
  state: string
  /** Why it was refused, for example "access_denied". */
  error?: string
}

export interface OAuthCallbackError {
  type: 'invalid_url' | 'missing_params' | 'invalid_state'
  message: string
}

export const OAUTH_URL_SCHEME = 'ivra'
const OAUTH_STATE_TTL_MS = 10 * 60_000

/** Accepts an OAuth callback link only once, and only with a state that this process issued in the last ten minutes. */
export class OAuthProtocolHandler {
  readonly #now: () => number
  /** State to the time it was made. */
  readonly #pendingStates = new Map<string, number>()
  readonly #callbackListeners = new Set<(callback: OAuthCallback) => void>()
  readonly #errorListeners = new Set<(error: OAuthCallbackError) => void>()

  constructor(now: () => number) {
    this.#now = now
  }

  generateState(): string {
    const state = randomBytes(32).toString('hex')
    this.#pendingStates.set(state, this.#now())
    return state
  }

  onCallback(listener: (callback: OAuthCallback) => void): () => void {
    this.#callbackListeners.add(listener)
    return () => this.#callbackListeners.delete(listener)
  }

  onError(listener: (error: OAuthCallbackError) => void): () => void {
    this.#errorListeners.add(listener)
    return () => this.#errorListeners.delete(listener)
  }

  /** Answers whether the link belongs to a sign-in that was waiting for it. */
  handleUrl(url: string): boolean {
    this.#pruneExpiredStates()
    const callback = this.parseCallbackUrl(url)
    if ('type' in callback) {
      this.#emitError(callback)
      return false
    }
    // The same link may arrive twice; a state is good for one sign-in.
    if (!this.#pendingStates.delete(callback.state)) {
      this.#emitError({ type: 'invalid_state', message: 'State parameter does not match any pending auth flow' })
      return false
    }
    for (const listener of this.#callbackListeners) listener(callback)
    return true
  }

  extractUrlFromArgv(argv: string[]): string | undefined {
    return argv.find((argument) => argument.startsWith(`${OAUTH_URL_SCHEME}://`))
  }

  parseCallbackUrl(text: string): OAuthCallback | OAuthCallbackError {
    if (!URL.canParse(text)) return invalidUrl(`Failed to parse URL: ${text}`)
    const { protocol, host, pathname, searchParams } = new URL(text)
    if (protocol !== `${OAUTH_URL_SCHEME}:`) return invalidUrl(`Unexpected protocol: ${protocol}`)
    if (host !== 'auth') return invalidUrl(`Unexpected host: ${host} (expected "auth")`)
    const [provider, last, ...more] = pathname.split('/').filter(Boolean)
    if (!provider || last !== 'callback' || more.length > 0) {
      return invalidUrl(`Unexpected path: ${pathname} (expected /{provider}/callback)`)
    }

    const callback = readCallback(provider, searchParams)
    if (callback) return callback
    const missing = ['code', 'state'].filter((name) => !searchParams.get(name))
    return { type: 'missing_params', message: `Missing required parameters: ${missing.join(', ')}` }
  }

  #pruneExpiredStates(): void {
    const now = this.#now()
    for (const [state, madeAt] of this.#pendingStates) {
      if (now - madeAt > OAUTH_STATE_TTL_MS) this.#pendingStates.delete(state)
    }
  }

  #emitError(error: OAuthCallbackError): void {
    for (const listener of this.#errorListeners) listener(error)
  }
}

/** Undefined when the query is neither a granted nor a refused sign-in. */
export function readCallback(provider: string, query: URLSearchParams): OAuthCallback | undefined {
  const [code, state, error] = [query.get('code'), query.get('state'), query.get('error')]
  if (state && code) return { provider, code, state }
  if (state && error) return { provider, code: '', state, error }
}

function invalidUrl(message: string): OAuthCallbackError {
  return { type: 'invalid_url', message }
}
