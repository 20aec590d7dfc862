import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { outsideFetch } from '@main/core/network/outside-fetch'

const TIME_LIMIT_MS = 30_000
const MAX_REDIRECTS = 5
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** `fetch` for outside services; see `guardFetch`. */
export const serviceFetch = guardFetch(outsideFetch, TIME_LIMIT_MS)

/** Like `serviceFetch`, but a server on this machine, such as a trial GitLab, may have a self-signed certificate. */
export const localhostTolerantFetch = guardFetch(
  (url, init) =>
    url.protocol === 'https:' && LOOPBACK_HOSTS.includes(url.hostname)
      ? fetchFromLoopback(url, init)
      : outsideFetch(url, init),
  TIME_LIMIT_MS,
)

/**
 * Gives every request a time limit, which includes reading the body, and follows redirects only within the origin, so
 * that neither a token nor a request body reaches another host.
 */
export function guardFetch(
  send: (url: URL, init: RequestInit) => Promise<Response>,
  timeLimitMs: number,
): typeof fetch {
  return async (address, init = {}) => {
    let url = new URL(String(address))
    let request: RequestInit = { ...init, redirect: 'manual', signal: limitedSignal(timeLimitMs, init.signal) }
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const response = await send(url, request)
      const location = response.headers.get('location')
      if (!location || !REDIRECT_STATUSES.includes(response.status)) return response
      await response.body?.cancel()

      const target = new URL(location, url)
      // After 302 browsers repeat a write as a GET, whose success would pass for that of the write. After 301 GitHub expects
      // the write itself at the new address of a renamed repository.
      const losesWrite = (request.method ?? 'GET') !== 'GET' && response.status === 302
      if (target.origin !== url.origin || losesWrite) {
        throw new Error(
          `The server redirects to ${target.origin}${target.pathname}, where Ivra does not send your credentials. ` +
            'Check the server address of the account, and whether a proxy wants you to sign in.',
        )
      }
      if (response.status === 303) request = { ...request, method: 'GET', body: undefined }
      url = target
    }
    throw new Error('The server redirects too often. Check the server address of the account.')
  }
}

/** Not `AbortSignal.any`: on Node 20 its timeout signal can be garbage-collected before it fires. */
function limitedSignal(timeLimitMs: number, cancel?: AbortSignal | null): AbortSignal {
  const controller = new AbortController()
  const onCancel = () => controller.abort(cancel?.reason)
  if (cancel?.aborted) onCancel()
  cancel?.addEventListener('abort', onCancel)
  setTimeout(() => {
    cancel?.removeEventListener('abort', onCancel)
    controller.abort(
      new Error(`No answer within ${timeLimitMs / 1000} s. Check your network connection and try again.`),
    )
  }, timeLimitMs).unref()
  return controller.signal
}

/** Node's `fetch` has no option for the certificate check of a single request. */
async function fetchFromLoopback(url: URL, init: RequestInit): Promise<Response> {
  const { request } = await import('node:https')
  const prepared = new Request(url, init)
  const body = Buffer.from(await prepared.arrayBuffer())
  const outgoing = request(url, {
    method: prepared.method,
    headers: Object.fromEntries(prepared.headers),
    signal: init.signal ?? undefined,
    rejectUnauthorized: false,
  })
  // An abort while the body is read is reported by the response too.
  outgoing.on('error', () => {}).end(body)
  const [incoming] = (await once(outgoing, 'response')) as [IncomingMessage]
  const content = await buffer(incoming)
  const headers = Object.entries(incoming.headers).map(([name, value]): [string, string] => [name, String(value)])
  return new Response(content.length > 0 ? content : null, { status: incoming.statusCode, headers })
}
