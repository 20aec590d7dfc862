import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

/** A server on this machine that runs until the test ends; gives its address. */
export async function startServer(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

interface ServiceRequest {
  /** Method, path and query, such as "GET /user?page=2". */
  route: string
  headers: IncomingMessage['headers']
  body: string
}

/**
 * Stands in for an outside service. `answers` gives the JSON of a route, or a status alone; anything else is 404. The
 * requests it got are in `requests`.
 */
export async function startService(
  answers: Record<string, unknown>,
): Promise<{ url: string; requests: ServiceRequest[] }> {
  const requests: ServiceRequest[] = []
  const url = await startServer(async (request, response) => {
    const body = await text(request)
    const route = `${request.method} ${request.url}`
    requests.push({ route, headers: request.headers, body })
    const answer = answers[route] ?? 404
    if (typeof answer === 'number') response.writeHead(answer).end()
    else response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
  })
  return { url, requests }
}
