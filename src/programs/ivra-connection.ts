import { connect, type Socket } from 'node:net'
import { NdjsonDecoder } from '@shared/ndjson-decoder'

interface PendingCall {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** The socket connection to the running application. After it closes, the next `open` reconnects. */
export class IvraConnection {
  readonly #socketPath: string
  readonly #pending = new Map<unknown, PendingCall>()
  #socket: Socket | undefined
  #opening: Promise<boolean> | undefined
  #lastId = 0

  constructor(socketPath: string) {
    this.#socketPath = socketPath
  }

  /** Tells whether the application can be reached. */
  open(): Promise<boolean> {
    this.#opening ??= new Promise((resolve) => {
      const socket = connect({ path: this.#socketPath })
      const records = new NdjsonDecoder()
      records.onMessage((record) => this.#settle(record as AdapterResponse))
      socket.on('connect', () => resolve(true))
      socket.on('data', (bytes) => records.feed(bytes))
      socket.on('error', () => {}) // `close` follows.
      socket.on('close', () => {
        resolve(false)
        this.#forget()
      })
      this.#socket = socket
    })
    return this.#opening
  }

  /** Runs a method of the application's agent bridge. */
  call(method: string, params: Record<string, unknown>): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!this.#socket) return reject(lost())
      const id = ++this.#lastId
      this.#pending.set(id, { resolve, reject })
      this.#send({ type: 'adapter-request', id, method, params })
    })
  }

  /** Shows a message between the agent and this program in the application's log. */
  log(direction: 'in' | 'out', content: unknown): void {
    this.#send({ type: 'mcp-log', direction, timestamp: new Date().toISOString(), content }, shortenFiles)
  }

  close(): void {
    this.#socket?.end()
  }

  #send(record: object, replacer?: (key: string, value: unknown) => unknown): void {
    this.#socket?.write(`${JSON.stringify(record, replacer)}\n`)
  }

  #settle({ type, id, result, error }: AdapterResponse): void {
    const call = this.#pending.get(id)
    if (type !== 'adapter-response' || !call) return
    this.#pending.delete(id)
    if (error === undefined) call.resolve(result)
    else call.reject(new Error(error))
  }

  #forget(): void {
    this.#socket = undefined
    this.#opening = undefined
    for (const { reject } of this.#pending.values()) reject(lost())
    this.#pending.clear()
  }
}

interface AdapterResponse {
  type: 'adapter-response'
  id: unknown
  result?: unknown
  error?: string
}

function lost(): Error {
  return new Error('Ivra has ended before it answered. Look whether the call has taken effect.')
}

/** Pictures and other files travel as Base64, and would fill the log. */
function shortenFiles(_key: string, value: unknown): unknown {
  if (typeof value !== 'string' || value.length < 1000 || !/^[\w+/=\r\n-]+$/.test(value)) return value
  return `${value.slice(0, 40)}… (${value.length} characters)`
}
