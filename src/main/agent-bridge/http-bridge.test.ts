import { EventEmitter, once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { initLogger } from '@main/core/logging/logger'
import { tokenOfRun } from '@main/core/settings/run-token'
import type { LogEntry } from '@shared/log-entry'
import { describe, expect, it, onTestFinished } from 'vitest'
import { freePort } from '../../../test/builders/bridge'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { type BridgeRequestHandler, createHttpBridge } from './http-bridge'
import { McpBridgeServer } from './mcp-bridge-server'

interface Call {
  method?: string
  authorization?: string
  body?: string | object
}

const bearerOf = (tabId: string, runId?: string) => `Bearer ${tokenOfRun('secret', { tabId, runId })}`

async function startBridge({ token = 'secret', onRequest = echo, signOfLifeMs = 30_000 } = {}) {
  const server = createHttpBridge({ token, onRequest, signOfLifeMs }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return (path: string, { method = 'POST', authorization = bearerOf('t1'), body = {} }: Call = {}) =>
    fetch(url + path, {
      method,
      headers: authorization ? { authorization } : {},
      body: method === 'POST' ? (typeof body === 'string' ? body : JSON.stringify(body)) : undefined,
    })
}

const echo: BridgeRequestHandler = async (method, params) => {
  if (method === 'fail') throw new Error('No such issue')
  return { method, params }
}
const call = { jsonrpc: '2.0', id: 7, method: 'getIssue' }

it.each<Call & { path: string; status: number; answer: unknown }>([
  { path: '/health', method: 'GET', authorization: '', status: 200, answer: { status: 'ok', authenticated: false } },
  {
    path: '/health?x',
    method: 'GET',
    authorization: 'bearer  secret',
    status: 200,
    answer: { status: 'ok', authenticated: true },
  },
  { path: '/health', method: 'GET', authorization: 'Bearer Secret', status: 401, answer: { error: 'Invalid token' } },
  { path: '/health', status: 405, answer: { error: 'Method not allowed' } },
  { path: '/tab/t1', method: 'GET', status: 405, answer: { error: 'Method not allowed' } },
  ...['/', '/tab/', '/tab/t1/x', '/Tab/t1', '/mcp'].map((path) => ({
    path,
    status: 404,
    answer: { error: 'Not found' },
  })),
  ...['', 'Bearer wrong', 'Bearer secret', `${bearerOf('t1')} more`, 'Basic secret'].map((authorization) => ({
    path: '/tab/t1',
    authorization,
    body: call,
    status: 401,
    answer: { error: 'Unauthorized' },
  })),
  { path: '/mcp/t1', authorization: '', body: call, status: 401, answer: { error: 'Unauthorized' } },
  { path: '/tab/t1', body: '{"jsonrpc"', status: 400, answer: { error: 'Invalid JSON' } },
  ...['null', '7', '[]', { ...call, jsonrpc: '1.0' }, { ...call, method: '' }].map((body) => ({
    path: '/mcp/t1',
    body,
    status: 400,
    answer: { error: 'Invalid JSON-RPC request' },
  })),
])('$method $path as "$authorization" with $body: $status', async ({ path, status, answer, ...sent }) => {
  const response = await (await startBridge())(path, sent)
  expect([response.status, await response.json()]).toEqual([status, answer])
})

it('refuses every call when no token is set', async () => {
  const send = await startBridge({ token: '' })
  for (const authorization of ['', 'Bearer ', 'Bearer undefined']) {
    expect((await send('/tab/t1', { authorization, body: call })).status).toBe(401)
  }
})

it("takes a run's token for its own tab only, and passes on which run calls", async () => {
  const send = await startBridge()
  const runIn = async (path: string, authorization: string) => {
    const response = await send(path, { authorization, body: call })
    const { result } = (await response.json()) as { result?: { params: { run_id: string } } }
    return result?.params.run_id
  }
  const ofFirst = bearerOf('t1', 'run-1')

  expect(await runIn('/tab/t1', ofFirst)).toBe('run-1')
  for (const path of ['/tab/t2', '/mcp/t2']) expect((await send(path, { authorization: ofFirst })).status).toBe(401)
  for (const forged of [ofFirst.replace('t1', 't2'), ofFirst.replace('run-1', 'run-2'), ofFirst.replace('run-1', '')]) {
    for (const path of ['/tab/t1', '/tab/t2']) expect(await runIn(path, forged)).toBeUndefined()
  }
})

it("runs bridge methods, always for the address's own tab", async () => {
  const send = await startBridge()
  const answerTo = async (body: object) => (await send('/tab/t1?x=1', { body })).json()
  const tab = { tab_id: 't1', tabId: 't1' }

  expect(await answerTo({ ...call, params: { issue_number: 3, tab_id: 't2', tabId: 't2' } })).toEqual({
    jsonrpc: '2.0',
    id: 7,
    result: { method: 'getIssue', params: { issue_number: 3, ...tab } },
  })
  expect(await answerTo({ jsonrpc: '2.0', method: 'getIssue' })).toMatchObject({ id: null, result: { params: tab } })
  expect(await answerTo({ ...call, method: 'fail' })).toEqual({
    jsonrpc: '2.0',
    id: 7,
    error: { code: -32603, message: 'No such issue' },
  })
})

it('logs who calls what, but never a token', async () => {
  const entries: LogEntry[] = []
  initLogger({ append: (entry) => entries.push(entry) })
  onTestFinished(() => initLogger(undefined))
  const send = await startBridge()
  await send('/tab/t1', { body: { ...call, method: 'fail' } })
  await send('/mcp/t1', { authorization: 'Bearer secreted', body: call })

  expect(entries.map(({ level, message }) => `${level} ${message}`)).toEqual([
    'info POST /tab/t1',
    'debug RPC call: fail',
    'error RPC error: fail — No such issue',
    'info POST /mcp/t1',
  ])
  expect(JSON.stringify(entries)).not.toContain('secret')
})

describe('the MCP server of a tab', () => {
  // biome-ignore lint/suspicious/noExplicitAny: the tests look at what they expect.
  const ask = async (message: object): Promise<any> => {
    const response = await (await startBridge())('/mcp/t1', { body: { jsonrpc: '2.0', ...message } })
    return response.status === 204 ? 204 : response.json()
  }

  it.each([
    { message: { method: 'notifications/initialized', id: 1 }, answer: 204 },
    { message: { method: 'notifications/cancelled' }, answer: 204 },
    { message: { method: 'ping', id: 0 }, answer: { id: 0, result: {} } },
    {
      message: { method: 'initialize', id: 1, params: { protocolVersion: '2099-01-01' } },
      answer: {
        result: { protocolVersion: '2024-11-05', serverInfo: { name: 'havrindel', version: '1.0.0' } },
      },
    },
    {
      message: { method: 'resources/list', id: null },
      answer: { id: null, error: { code: -32601, message: 'Method not found: resources/list' } },
    },
  ])('answers $message.method', async ({ message, answer }) => {
    const answered = await ask(message)
    if (typeof answer === 'number') expect(answered).toBe(answer)
    else expect(answered).toMatchObject(answer)
  })

  it('lists its tools, and runs those it does not list as well', async () => {
    const { tools } = (await ask({ method: 'tools/list', id: 1 })).result
    expect(tools).toHaveLength(55)
    expect(tools[0]).toMatchObject({ name: 'list_issues_by_status', routing: { bridgeMethod: 'listIssuesByStatus' } })
    expect(tools.find(({ name }: { name: string }) => name === 'render_mermaid').routing).toEqual({})
    expect(JSON.stringify(tools)).not.toContain('list_worktrees')

    const params = { name: 'list_worktrees', arguments: { cwd: '/x', tabId: 't2' } }
    const { content } = (await ask({ method: 'tools/call', id: 1, params })).result
    expect(JSON.parse(content[0].text)).toEqual({
      method: 'listWorktrees',
      params: { cwd: '/x', tab_id: 't1', tabId: 't1' },
    })
  })
})

it('keeps the response alive while the user thinks, and survives an agent that disconnects', async () => {
  const user = new EventEmitter()
  const send = await startBridge({ signOfLifeMs: 5, onRequest: async () => (await once(user, 'answer'))[0] })
  const [patient, leaving] = await Promise.all([
    send('/tab/t1', { body: call }),
    send('/tab/t1', { body: call }), // `fetch` gives the response with the first sign.
  ])
  await leaving.body?.cancel()
  user.emit('answer', 'Red')

  expect(patient.headers.get('content-length')).toBeNull()
  const text = await patient.text()
  expect(text).toMatch(/^ +\{/)
  expect(JSON.parse(text)).toEqual({ jsonrpc: '2.0', id: 7, result: 'Red' })
})

describe('starting and stopping', () => {
  async function createBridge() {
    const user = new EventEmitter()
    const bridge = new McpBridgeServer({
      socketPath: join(temporaryFolder(), 'bridge.sock'),
      onLog() {},
      async onRequest() {
        user.emit('question')
        return (await once(user, 'answer'))[0]
      },
    })
    onTestFinished(() => bridge.stop())
    return { bridge, user, first: await freePort(), second: await freePort() }
  }
  const healthAt = (port: number, token = 'a') =>
    fetch(`http://127.0.0.1:${port}/health`, { headers: { authorization: `Bearer ${token}` } }).then(
      ({ status }) => status,
      () => 'closed',
    )

  it('moves to another port and token, and only then ends the calls that are open', async () => {
    const { bridge, user, first, second } = await createBridge()
    const ask = async () => {
      const headers = { authorization: `Bearer ${tokenOfRun('a', { tabId: 't1' })}` }
      const body = JSON.stringify(call)
      const answer = fetch(`http://127.0.0.1:${first}/tab/t1`, { method: 'POST', headers, body })
      await once(user, 'question')
      return { answer }
    }
    await bridge.startHttp({ port: first, token: 'a' })
    const served = await ask()
    await bridge.startHttp({ port: first, token: 'a' }) // Another agent starts.
    user.emit('answer', 'Red')
    expect(await (await served.answer).json()).toMatchObject({ result: 'Red' })

    const cutOff = expect((await ask()).answer).rejects.toThrow()
    await Promise.all([bridge.startHttp({ port: second, token: 'a' }), bridge.startHttp({ port: second, token: 'b' })])
    await cutOff
    expect(await Promise.all([healthAt(first), healthAt(second), healthAt(second, 'b')])).toEqual(['closed', 401, 200])

    await bridge.stopHttp()
    expect(await healthAt(second, 'b')).toBe('closed')
  })

  it('says why it cannot start, and can be started again', async () => {
    const { bridge, first, second } = await createBridge()
    const other = createServer().listen(first, '127.0.0.1')
    onTestFinished(() => void other.close())
    await once(other, 'listening')

    await expect(bridge.startHttp({ port: first, token: 'a' })).rejects.toThrow('EADDRINUSE')
    await bridge.startHttp({ port: second, token: 'a' })
    expect(await healthAt(second)).toBe(200)
  })
})
