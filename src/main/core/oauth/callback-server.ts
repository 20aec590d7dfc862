/*
 * Receives the browser at the end of a sign-in through an HTTP server on the loopback address. A
 * request goes to `#answer`, which matches its path, lets `readCallback` judge the query and hands
 * the result to the registered listeners, whose answers choose status and page. `start` and `stop`
 * share `#server`, which is set while a server is opening or listening. Listeners have to be
 * registered before the browser returns: with none, a callback counts as not accepted.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { logger } from '@main/core/logging/logger'
import { type OAuthCallback, readCallback } from './protocol-handler'

const OAUTH_CALLBACK_HOST = '127.0.0.1'
/** The registered applications name this port. Several programs on one machine, such as tests, need others. */
export const OAUTH_CALLBACK_PORT = Number(process.env.IVRA_OAUTH_CALLBACK_PORT) || 19615

const describeTakenPort = (port: number) =>
  `The browser cannot return to Ivra, because another program uses port ${port} of this machine. ` +
  'It is probably a second Ivra: close that one, then sign in again.'

/** Stands in for the URL scheme, which only an installed application can claim. */
export class OAuthCallbackServer {
  readonly #port: number
  readonly #listeners = new Set<(callback: OAuthCallback) => boolean>()
  #server: Server | undefined

  constructor(port: number) {
    this.#port = port
  }

  get redirectUri(): string {
    return this.redirectUriFor('jira')
  }

  /**
   * The provider becomes one path segment, which `#answer` reads back, so it must be neither empty
   * nor contain a slash.
   */
  redirectUriFor(provider: string): string {
    return `http://${OAUTH_CALLBACK_HOST}:${this.#port}/auth/${provider}/callback`
  }

  /** The listener answers whether it accepts the callback, which the browser's page then says. */
  onCallback(listener: (callback: OAuthCallback) => boolean): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  async start(): Promise<void> {
    if (this.#server) return
    const server = createServer((request, response) => this.#answer(request, response))
    // Set before the port is bound, so that a second call in the meantime does not create another
    // server.
    this.#server = server
    await new Promise<void>((resolve, reject) => {
      server.on('error', (error) => {
        logger.error('oauth', 'serverError', `OAuth server error: ${error.message}`, error)
        // A failed bind clears the field. Otherwise the next `start` would return early and never
        // try the port again.
        if (!server.listening) this.#server = undefined
        const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
        reject(isTaken ? new Error(describeTakenPort(this.#port), { cause: error }) : error)
      })
      server.listen(this.#port, OAUTH_CALLBACK_HOST, resolve)
    })
    logger.info('oauth', 'serverStart', `OAuth server listening on ${this.redirectUri}`)
  }

  stop(): void {
    if (!this.#server) return
    logger.info('oauth', 'serverStop', 'OAuth server stopping')
    this.#server.close(() => logger.info('oauth', 'serverStop', 'OAuth server stopped'))
    this.#server = undefined
  }

  #answer(request: IncomingMessage, response: ServerResponse): void {
    // Not read as a URL: anyone on this machine can send an address that does not parse.
    const [path = '', ...query] = (request.url ?? '').split('?')
    // Logs the path alone, because the query carries the authorization code and the state.
    logger.info('oauth', 'request', `${request.method} ${path}`)

    // `/auth/jira/callback` gives `jira`. An empty provider, a further segment or a trailing slash
    // gives undefined, and so a 404.
    const provider = /^\/auth\/([^/]+)\/callback$/.exec(path)?.[1]
    if (!provider) {
      response.writeHead(404, { 'Content-Type': 'text/plain' }).end('Not found')
      return
    }
    // Puts back the question marks that `split` removed: `code=a?b` arrives here in two pieces.
    const parameters = new URLSearchParams(query.join('?'))
    const callback = readCallback(provider, parameters)
    if (!callback) {
      const message = `Missing params — code: ${Boolean(parameters.get('code'))}, state: ${Boolean(parameters.get('state'))}`
      logger.warn('oauth', 'missingParams', message)
      response.writeHead(400, { 'Content-Type': 'text/html' }).end('<h1>Missing code or state parameter.</h1>')
      return
    }
    logger.info('oauth', 'callbackReceived', `Callback received for ${provider}`)
    // `map` calls each listener before the answers are examined, whereas `some` would stop at the
    // first that accepts.
    const isAccepted = [...this.#listeners].map((listener) => listener(callback)).includes(true)
    response
      .writeHead(isAccepted ? 200 : 400, { 'Content-Type': 'text/html' })
      .end(isAccepted ? closingPage(callback) : EXPIRED_PAGE)
  }
}

const page = (title: string, text: string) => `<!doctype html>
<title>Ivra</title>
<style>
  :root { color-scheme: light dark; font-family: system-ui, sans-serif; text-align: center }
  body { margin-top: 30vh }
</style>
<h1>${title}</h1>
<p>${text}</p>
`
/**
 * A refused sign-in can be accepted as well, so "was not granted" goes out with status 200. The
 * text of `error` stays out of the page.
 */
const closingPage = ({ error }: OAuthCallback) =>
  `${page(`Authorization ${error ? 'was not granted' : 'complete'}`, 'You can close this tab and return to Ivra.')}
<script>window.close()</script>
`
const EXPIRED_PAGE = page('This sign-in is no longer valid', 'Start it again in Ivra.')
