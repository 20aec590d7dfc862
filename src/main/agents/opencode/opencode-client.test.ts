import { expect, it } from 'vitest'
import { startServer } from '../../../../test/builders/http-server'
import { createHttpClient, OpenCodeRequestError, OutdatedOpenCodeError } from './opencode-client'

it.each([
  { status: 404, type: 'text/plain; charset=UTF-8', body: '404 Not Found', failure: OutdatedOpenCodeError },
  { status: 200, type: 'text/html', body: '<!doctype html>', failure: OutdatedOpenCodeError },
  { status: 404, type: 'application/json', body: '{"name":"NotFoundError"}', failure: OpenCodeRequestError },
])('takes $status with $type for $failure.name', async ({ status, type, body, failure }) => {
  const url = await startServer((_, response) => response.writeHead(status, { 'Content-Type': type }).end(body))
  const api = createHttpClient(Number(new URL(url).port)).inDirectory('/work')
  await expect(api.prompt('s', { parts: [] })).rejects.toThrow(failure)
})

it('sends no request over a connection that a busy server is about to close', async () => {
  const idle = new WeakSet()
  const url = await startServer(({ socket }, response) => {
    if (idle.has(socket)) return socket.destroy()
    idle.add(socket)
    return response.end('{}')
  })
  const api = createHttpClient(Number(new URL(url).port)).inDirectory('/work')
  for (const text of ['One', 'Two', 'Three']) await api.prompt('s', { parts: [{ type: 'text', text }] })
})
