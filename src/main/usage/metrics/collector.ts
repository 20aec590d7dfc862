import { setImmediate } from 'node:timers/promises'
import { logger } from '@main/core/logging/logger'
import { localhostTolerantFetch } from '@main/integrations'
import { errorMessageOf } from '@shared/error-message'

/** An OTLP/HTTP collector. */
export interface Collector {
  endpoint: string
  /** Empty for none. */
  authHeader: string
}

export const MAX_EXPORT_TIMEOUT_MS = 30_000
const MAX_BODY_LENGTH = 500

/** Never rejects, and does not retry: the next export carries the same cumulative figures. */
export async function exportMetrics(collector: Collector, body: Buffer[], timeoutMs: number): Promise<void> {
  const result = await post(collector, body, timeoutMs)
  if (result.kind === 'failed') logger.error('otlp', 'export', `Export error: ${result.reason}`)
  else if (!result.ok) logger.error('otlp', 'export', `Export failed: HTTP ${result.status}: ${result.body}`)
}

export async function testOtlpConnection(collector: Collector): Promise<{ success: boolean; message: string }> {
  if (!collector.endpoint) return { success: false, message: 'No endpoint configured' }
  if (/[^\t\x20-\xff]/.test(collector.authHeader)) {
    const message = 'The authorization header contains a character that cannot be sent. Copy the header again.'
    return { success: false, message }
  }
  const result = await post(collector, [Buffer.from('{"resourceMetrics":[]}')], MAX_EXPORT_TIMEOUT_MS)
  if (result.kind === 'failed') {
    const message = `Connection failed: ${result.reason}`
    logger.error('otlp', 'test', message)
    return { success: false, message }
  }
  const { ok, status, body } = result
  logger.info('otlp', 'test', `POST ${withoutSecrets(metricsUrlOf(collector), collector)} → ${status} | body: ${body}`)
  return { success: ok, message: ok ? status : `HTTP ${status}: ${body}` }
}

/** Removes the endpoint's user information and the authorization header, which errors and answers may repeat. */
export function withoutSecrets(text: string, { endpoint, authHeader }: Collector): string {
  const userInformation = /^(?:\w+:\/\/)?(.*@)/s.exec(endpoint)?.[1]
  const stripped = (userInformation ? text.replaceAll(userInformation, '') : text).replace(/\/\/[^/\s]*@/g, '//')
  return authHeader.trim() ? stripped.replaceAll(authHeader.trim(), '[redacted]') : stripped
}

async function post(collector: Collector, body: Buffer[], timeoutMs: number) {
  const { authHeader } = collector
  try {
    const response = await localhostTolerantFetch(metricsUrlOf(collector), {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'Content-Length': String(body.reduce((sum, piece) => sum + piece.length, 0)),
        ...(authHeader && { Authorization: authHeader }),
      },
      // The tests compile this file with the browser's types, which do not know an iterable body.
      ...({ body: inSteps(body), duplex: 'half' } as object),
      // Otherwise `fetch` may take a 401 for a request to send the body again, which it cannot do with a stream.
      credentials: 'omit',
      signal: AbortSignal.timeout(timeoutMs),
    })
    const answer = withoutSecrets(await response.text(), collector).slice(0, MAX_BODY_LENGTH)
    const status = `${response.status} ${response.statusText}`
    return { kind: 'answered', ok: response.ok, status, body: answer } as const
  } catch (error) {
    // Node's own message is just "fetch failed".
    const reason = (error instanceof Error && error.cause && errorMessageOf(error.cause)) || errorMessageOf(error)
    return { kind: 'failed', reason: withoutSecrets(String(reason), collector) } as const
  }
}

/** `fetch` would copy a whole body at once, which blocks for a large one. Can be read again after a redirect. */
function inSteps(pieces: Buffer[]): AsyncIterable<Buffer> {
  return {
    async *[Symbol.asyncIterator]() {
      for (const piece of pieces) yield await setImmediate(piece)
    },
  }
}

function metricsUrlOf({ endpoint }: Collector): string {
  return endpoint.endsWith('/v1/metrics') ? endpoint : `${endpoint.replace(/\/+$/, '')}/v1/metrics`
}
