import { chmodSync, lstatSync, unlinkSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { logger } from '@main/core/logging/logger'
import { NdjsonDecoder } from './ndjson-decoder'

/** Answers one bridge method; the result is any JSON value, or nothing. */
export type BridgeRequestHandler = (method: string, params: Record<string, unknown>) => Promise<unknown>

/** A copy of one message between an agent and its MCP server. */
export interface McpLogRecord {
  type: 'mcp-log'
  direction: 'in' | 'out'
  timestamp: string
  content: unknown
}

/** `connection` is the same object for every record of one agent: agents number their messages alike. */
export type BridgeLogHandler = (record: McpLogRecord, connection: object) => void

interface BridgeOptions {
  socketPath: string
  onRequest: BridgeRequestHandler
  onLog: BridgeLogHandler
}

/** The main process's end of every agent's tool calls. */
export class McpBridgeServer {
  readonly #options: BridgeOptions
  readonly #connections = new Set<Socket>()
  #server: Server | undefined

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
    const server = this.#server
    this.#server = undefined
    if (!server) return
    // Closing also removes the socket file, but waits for open connections.
    const closed = new Promise((resolve) => server.close(resolve))
    for (const connection of this.#connections) connection.destroy()
    await closed
  }

  #serve(connection: Socket): void {
    const decoder = new NdjsonDecoder()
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
      if (record.type === 'mcp-log') this.#options.onLog(record as unknown as McpLogRecord, connection)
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
      line = JSON.stringify({ ...response, error: error instanceof Error ? error.message : String(error) })
    }
    if (connection.writable) connection.write(`${line}\n`)
  }
}

/** A run that was killed leaves its socket behind, and the path stays taken. Anything else there is not ours. */
function removeStaleSocket(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSocket()) unlinkSync(path)
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
