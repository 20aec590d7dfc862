import { once } from 'node:events'
import { chmodSync, lstatSync, unlinkSync } from 'node:fs'
import type { Server as HttpServer } from 'node:http'
import { createServer, type Server, type Socket } from 'node:net'
import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import { isObject } from '@shared/json-object'
import { NdjsonDecoder } from '@shared/ndjson-decoder'
import { type BridgeRequestHandler, createHttpBridge } from './http-bridge'

/** A copy of one message between an agent and its MCP server. */
interface McpLogRecord {
  type: 'mcp-log'
  direction: 'in' | 'out'
  timestamp: string
  content: unknown
}

/** `connection` is the same object for every record of one agent: agents number their messages alike. */
export type BridgeLogHandler = (record: McpLogRecord, connection: object) => void

interface HttpBridgeConfiguration {
  port: number
  token: string
}

interface BridgeOptions {
  socketPath: string
  onRequest: BridgeRequestHandler
  onLog: BridgeLogHandler
}

/** Receives agents' tool calls, on a local socket and optionally over HTTP. */
export class McpBridgeServer {
  readonly #options: BridgeOptions
  readonly #connections = new Set<Socket>()
  #server: Server | undefined
  #http: { server: HttpServer; configuration: HttpBridgeConfiguration } | undefined
  #lastHttpChange: Promise<unknown> = Promise.resolve()

  constructor(options: BridgeOptions) {
    this.#options = options
  }

  async start(): Promise<void> {
    const { socketPath } = this.#options
    const onWindows = process.platform === 'win32'
    if (!onWindows) removeStaleSocket(socketPath)

    const server = createServer((connection) => this.#serve(connection))
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(socketPath, () => {
        server.off('error', reject)
        // For example too many open files: the next connection may succeed again.
        server.on('error', (error) => logger.error('mcp-bridge', 'socket', 'A connection could not be accepted', error))
        resolve()
      })
    })
    this.#server = server
    if (!onWindows) chmodSync(socketPath, 0o600)
  }

  async stop(): Promise<void> {
    await this.stopHttp()
    const server = this.#server
    this.#server = undefined
    if (!server) return
    // Closing also removes the socket file, but waits for open connections.
    const closed = new Promise((resolve) => server.close(resolve))
    for (const connection of this.#connections) connection.destroy()
    await closed
  }

  /**
   * Starts the HTTP server for agents in sandboxes and containers. Does nothing when it already runs with this port and
   * token, because a restart would abort running calls.
   */
  startHttp(configuration: HttpBridgeConfiguration): Promise<void> {
    return this.#changeHttp(async () => {
      const { port, token } = configuration
      const running = this.#http?.configuration
      if (running?.port === port && running.token === token) return
      await this.#closeHttp()

      logger.debug('mcp-bridge', 'startHttp', 'Starting HTTP bridge', { port, hasToken: token !== '' })
      const server = createHttpBridge({ token, onRequest: this.#options.onRequest, signOfLifeMs: 30_000 })
      try {
        await once(server.listen(port, '127.0.0.1'), 'listening')
      } catch (error) {
        logger.error('mcp-bridge', 'startHttp', `HTTP bridge failed to start (port=${port})`, error)
        throw error
      }
      server.on('error', (error) => logger.error('mcp-bridge', 'http', 'A connection could not be accepted', error))
      this.#http = { server, configuration }
      logger.info('mcp-bridge', 'startHttp', 'HTTP bridge listening', { port, address: '127.0.0.1' })
    })
  }

  stopHttp(): Promise<void> {
    return this.#changeHttp(() => this.#closeHttp())
  }

  /** Serialises starts and stops, because two agents may launch at the same moment. */
  #changeHttp(change: () => Promise<void>): Promise<void> {
    const done = this.#lastHttpChange.then(change)
    this.#lastHttpChange = done.catch(() => {})
    return done
  }

  async #closeHttp(): Promise<void> {
    const server = this.#http?.server
    this.#http = undefined
    if (!server) return
    const closed = new Promise((resolve) => server.close(resolve))
    // A question to the user would keep its connection open for minutes.
    server.closeAllConnections()
    await closed
  }

  #serve(connection: Socket): void {
    const decoder = new NdjsonDecoder({
      onTooLong: () => logger.warn('mcp-bridge', 'socket', 'Dropped a record that is too long'),
    })
    this.#connections.add(connection)
    connection.on('data', (bytes) => decoder.feed(bytes))
    // Without a listener an agent that dies in the middle of an answer would end the application; `close` follows.
    connection.on('error', () => {})
    connection.on('close', () => {
      this.#connections.delete(connection)
      decoder.reset()
    })

    decoder.onMessage((record) => {
      if (!isObject(record)) return
      if (record.type === 'adapter-request') void this.#answer(record, connection)
      if (isLogRecord(record)) this.#options.onLog(record, connection)
    })
  }

  async #answer({ id, method, params }: Record<string, unknown>, connection: Socket): Promise<void> {
    const response = { type: 'adapter-response', id }
    let line: string
    try {
      if (typeof method !== 'string' || !isObject(params))
        throw new Error('A request needs a method and a params object')
      line = JSON.stringify({ ...response, result: await this.#options.onRequest(method, params) })
    } catch (error) {
      line = JSON.stringify({ ...response, error: errorMessageOf(error) })
    }
    if (connection.writable) connection.write(`${line}\n`)
  }
}

/** A run that was killed leaves its socket behind, and the path stays taken. Anything else there is not ours. */
function removeStaleSocket(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSocket()) unlinkSync(path)
}

function isLogRecord(record: Record<string, unknown>): record is Record<string, unknown> & McpLogRecord {
  const { type, direction, timestamp } = record
  return type === 'mcp-log' && (direction === 'in' || direction === 'out') && typeof timestamp === 'string'
}
