import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { json } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { expect, it, onTestFinished } from 'vitest'
import { startServer } from '../../test/builders/http-server'

const shim = fileURLToPath(new URL('../../resources/ivra/scripts/mcp-bridge-shim.mjs', import.meta.url))

it('forwards messages to the bridge for its tab, and answers only requests', async () => {
  const seen: unknown[] = []
  const bridge = await startServer(async (request, response) => {
    const message = (await json(request)) as { id?: number }
    const { authorization: as, 'x-ivra-run': run } = request.headers
    seen.push({ to: `${request.method} ${request.url}`, as, run, message })
    if (!message.id) return response.writeHead(204).end()
    // The bridge keeps a long call open with blanks, and may break lines.
    response.writeHead(200).write('  ')
    response.end(JSON.stringify({ jsonrpc: '2.0', id: message.id, result: { text: 'Grüße' } }, null, 2))
  })
  const agent = startShim({ IVRA_BRIDGE_URL: bridge })
  const notification = { jsonrpc: '2.0', method: 'notifications/initialized' }
  const call = { jsonrpc: '2.0', id: 7, method: 'tools/call', params: { name: 'a\u2028b' } }

  agent.send(notification)
  agent.send(call)

  expect(await agent.answer()).toEqual({ jsonrpc: '2.0', id: 7, result: { text: 'Grüße' } })
  const to = { to: 'POST /mcp/tab-1', as: 'Bearer secret', run: 'run-1' }
  expect(seen).toHaveLength(2)
  expect(seen).toEqual(expect.arrayContaining([notification, call].map((message) => ({ ...to, message }))))
})

it.each([
  {
    failure: 'cannot be reached',
    bridge: async () => 'http://127.0.0.1:1',
    message: /cannot be reached.*ECONNREFUSED/,
  },
  {
    failure: 'refuses the token',
    bridge: () => startServer((_, response) => response.writeHead(401).end('{"error":"Unauthorized"}')),
    message: /status 401: .*Unauthorized/,
  },
])('tells the agent when the bridge $failure', async ({ bridge, message }) => {
  const agent = startShim({ IVRA_BRIDGE_URL: await bridge() })

  agent.send({ jsonrpc: '2.0', id: 'a', method: 'tools/list' })

  expect(await agent.answer()).toMatchObject({
    id: 'a',
    error: { code: -32603, message: expect.stringMatching(message) },
  })
})

it("goes through the sandbox's proxy when there is one", async () => {
  const proxy = await startServer((request, response) =>
    response.end(JSON.stringify({ jsonrpc: '2.0', id: 1, result: [request.url, request.headers.host] })),
  )
  const agent = startShim({ IVRA_BRIDGE_URL: 'http://host.docker.internal:19275', http_proxy: proxy })

  agent.send({ jsonrpc: '2.0', id: 1, method: 'ping' })

  const target = ['http://host.docker.internal:19275/mcp/tab-1', 'host.docker.internal:19275']
  expect(await agent.answer()).toMatchObject({ result: target })
})

function startShim(environment: Record<string, string>) {
  const program = spawn(process.execPath, [shim], {
    env: { IVRA_TAB_ID: 'tab-1', IVRA_RUN_ID: 'run-1', IVRA_BRIDGE_TOKEN: 'secret', ...environment },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  onTestFinished(() => void program.kill())
  const lines = createInterface({ input: program.stdout })[Symbol.asyncIterator]()
  return {
    send: (message: unknown) => void program.stdin.write(`${JSON.stringify(message)}\n`),
    answer: async () => JSON.parse((await lines.next()).value ?? 'null'),
  }
}
