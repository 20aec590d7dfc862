import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { logger } from '@main/core/logging/logger'
import { runOfToken } from '@main/core/settings/run-token'
import {
  answerMcpMessage,
  isJsonRpcRequest,
  type JsonRpcRequest,
  type JsonRpcResponse,
  ofRun,
  ofTab,
} from '@shared/agent-tools/mcp-messages'
import type { CallBridge } from '@shared/agent-tools/tool-call'
import { errorMessageOf } from '@shared/error-message'

/** Answers one bridge method; the result is any JSON value, or nothing. */
export type BridgeRequestHandler = CallBridge

interface HttpBridgeNeeds {
  /** Signs the tokens of agents. While it is empty, every call is refused. */
  token: string
  onRequest: BridgeRequestHandler
  /**
   * How often a pending response gets a keep-alive byte. Clients give up after five minutes of silence, but a question to
   * the user may stay open for ten.
   */
  signOfLifeMs: number
}

type Route = { kind: 'health' | 'unknown' } | { kind: 'tab' | 'mcp'; tabId: string }

const MAX_BODY_BYTES = 64 * 1024 * 1024

/** The bridge's HTTP server, for agents in sandboxes and containers, which cannot reach its socket. */
export function createHttpBridge({ token, onRequest, signOfLifeMs }: HttpBridgeNeeds): Server {
  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url, headers } = request
    const route = routeOf(url)
    const hasAuth = headers.authorization !== undefined
    logger.info('mcp-bridge', 'http', `${method} ${url}`, { ...route, hasAuth })

    const given = bearerToken(headers.authorization)
    const caller = runOfToken(token, given ?? '')
    if (route.kind === 'unknown') return send(response, 404, { error: 'Not found' })
    if (method !== (route.kind === 'health' ? 'GET' : 'POST')) {
      return send(response, 405, { error: 'Method not allowed' })
    }
    if (!('tabId' in route)) {
      const authenticated = caller !== undefined || (token !== '' && given === token)
      if (given !== undefined && !authenticated) return send(response, 401, { error: 'Invalid token' })
      return send(response, 200, { status: 'ok', authenticated })
    }
    if (caller?.tabId !== route.tabId) return send(response, 401, { error: 'Unauthorized' })

    const message = await readJson(request)
    if (message === undefined) return send(response, 400, { error: 'Invalid JSON' })
    if (!isJsonRpcRequest(message)) return send(response, 400, { error: 'Invalid JSON-RPC request' })
    // The MCP shim also names the run in a header, which only earlier versions of the bridge read.
    const callBridge = ofRun(onRequest, caller.runId)
    const answer = (route.kind === 'tab' ? callMethod : serveTools)(message, route.tabId, callBridge)
    await sendWhenReady(response, answer)
  }

  async function callMethod(
    { method, id = null, params }: JsonRpcRequest,
    tabId: string,
    callBridge: CallBridge,
  ): Promise<JsonRpcResponse> {
    logger.debug('mcp-bridge', 'http', `RPC call: ${method}`, { tabId, id })
    try {
      const result = await callBridge(method, ofTab(params, tabId))
      logger.debug('mcp-bridge', 'http', `RPC result: ${method}`, { tabId, id })
      return { jsonrpc: '2.0', id, result }
    } catch (error) {
      const message = errorMessageOf(error)
      logger.error('mcp-bridge', 'http', `RPC error: ${method} — ${message}`, error)
      return { jsonrpc: '2.0', id, error: { code: -32603, message } }
    }
  }

  function serveTools(message: JsonRpcRequest, tabId: string, callBridge: CallBridge) {
    logger.debug('mcp-bridge', 'mcp', `MCP ${message.method}`, { tabId, id: message.id })
    return answerMcpMessage(message, { callBridge, connected: true, tabId })
  }

  async function sendWhenReady(response: ServerResponse, work: Promise<JsonRpcResponse | undefined>): Promise<void> {
    const signs = setInterval(() => {
      if (!response.headersSent) response.writeHead(200, { 'Content-Type': 'application/json' })
      response.write(' ') // JSON allows leading white space.
    }, signOfLifeMs)
    try {
      const answer = await work
      if (response.headersSent) response.end(JSON.stringify(answer))
      else if (answer) send(response, 200, answer)
      else response.writeHead(204).end()
    } finally {
      clearInterval(signs)
    }
  }

  return createServer((request, response) => {
    serve(request, response).catch((error) => {
      logger.error('mcp-bridge', 'http', `${request.method} ${request.url} failed`, error)
      if (response.headersSent) response.destroy()
      else response.writeHead(500, { 'Content-Type': 'application/json' }).end('{"error":"Internal server error"}')
    })
  })
}

function routeOf(url = ''): Route {
  const [path = ''] = url.split('?')
  if (path === '/health') return { kind: 'health' }
  const [, kind, tabId] = /^\/(tab|mcp)\/([^/]+)$/.exec(path) ?? []
  return tabId && (kind === 'tab' || kind === 'mcp') ? { kind, tabId } : { kind: 'unknown' }
}

function bearerToken(authorization = ''): string | undefined {
  return /^Bearer +(\S+)\s*$/i.exec(authorization)?.[1]
}

/** Nothing when the body is no JSON. */
async function readJson(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    // An oversized body is truncated, and so fails to parse.
    if (size <= MAX_BODY_BYTES) pieces.push(piece)
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString())
  } catch {
    return undefined
  }
}

function send(response: ServerResponse, status: number, body: object): void {
  const text = JSON.stringify(body)
  response
    .writeHead(status, { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(text) })
    .end(text)
}
