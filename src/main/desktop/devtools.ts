import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
export type Command = keyof Commands
export type ParamsOf<M extends Command> = Commands[M]['paramsType'][0]

/** The browser's DevTools protocol, for the browser as a whole or for one page. */
export interface DevTools {
  send<M extends Command>(method: M, params?: ParamsOf<M>): Promise<Commands[M]['returnType']>
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): void
  /** The same for the page behind a session; its listeners end with the session. */
  page(session: string): DevTools
  readonly browser: DevTools
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

interface PendingCommand {
  method: string
  sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

type Listeners = Map<string, ((params: never) => void)[]>

/** Speaks over the two pipes of a browser that was started with `--remote-debugging-pipe`. */
export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const pending = new Map<number, PendingCommand>()
  const listenersOf = new Map<string, Listeners>()
  let lastId = 0
  let ended = false
  let parts: Buffer[] = []

  /** The browser leaves commands to a page unanswered when the page goes. */
  const fail = (reason: string, sessionId?: string) => {
    for (const [id, command] of pending) {
      if (sessionId !== undefined && command.sessionId !== sessionId) continue
      pending.delete(id)
      command.reject(new Error(`${command.method}: ${reason}`))
    }
  }

  const receive = ({ id, method, params, result, error, sessionId = '' }: Message) => {
    if (id !== undefined) {
      const command = pending.get(id)
      pending.delete(id)
      if (error) command?.reject(new Error(`${command.method}: ${error.message}`))
      else command?.resolve(result)
    } else if (method) {
      for (const listener of listenersOf.get(sessionId)?.get(method) ?? []) listener(params as never)
      if (method === 'Inspector.targetCrashed') fail('the page has crashed', sessionId)
      if (method === 'Target.detachedFromTarget') {
        const { sessionId: ended } = params as { sessionId: string }
        listenersOf.delete(ended)
        fail('the page has been closed', ended)
      }
    }
  }

  // Messages end with a zero byte; a large one comes in many pieces.
  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = Buffer.concat(parts).toString()
      parts = []
      start = end + 1
      receive(JSON.parse(text))
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  const end = () => {
    ended = true
    fail('the browser has ended')
  }
  fromBrowser.on('close', end).on('error', end)
  toBrowser.on('error', end)

  const endpoint = (sessionId?: string): DevTools => ({
    send: (method, params) =>
      new Promise((resolve, reject) => {
        if (ended) return reject(new Error(`${method}: the browser has ended`))
        const id = ++lastId
        pending.set(id, { method, sessionId, resolve: resolve as (result: unknown) => void, reject })
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      }),
    on(event, listener) {
      const listeners: Listeners = listenersOf.get(sessionId ?? '') ?? new Map()
      listenersOf.set(sessionId ?? '', listeners)
      listeners.set(event, [...(listeners.get(event) ?? []), listener])
    },
    page: endpoint,
    get browser() {
      return endpoint()
    },
  })
  return endpoint()
}
