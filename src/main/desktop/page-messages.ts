import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocket, WebSocketServer } from 'ws'
import type { PageMessages, ShellWindow, WindowOptions } from './shell'

type Message = string | Uint8Array<ArrayBuffer>
type WindowOf = (pageId: number) => (ShellWindow & { options: WindowOptions }) | undefined

export const MAX_MESSAGE_BYTES = 80 * 1024 * 1024

/** Each page has one WebSocket at a time. Messages that are sent while it has none are queued for the next. */
export class PageSockets implements PageMessages {
  readonly #windowOf: WindowOf
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false })
  readonly #sockets = new Map<number, WebSocket>()
  readonly #waiting = new Map<number, Message[]>()
  #onMessage: (window: ShellWindow, message: Message) => void = () => {}
  #onSyncRequest: (window: ShellWindow, request: string) => string = () => 'null'

  constructor(windowOf: WindowOf) {
    this.#windowOf = windowOf
  }

  send(pageId: number, message: Message) {
    const window = this.#windowOf(pageId)
    // A page without the window bridge never connects: what waits for it would fill the memory.
    if (window?.options.content.kind !== 'app') return
    // A page that has crashed starts anew, and asks anew for what it needs.
    if (window.crashed) return
    const socket = this.#sockets.get(pageId)
    // A socket that is closing would drop the message without an error.
    if (socket?.readyState === WebSocket.OPEN) return socket.send(message)
    const waiting = this.#waiting.get(pageId) ?? []
    this.#waiting.set(pageId, waiting)
    waiting.push(message)
  }

  onMessage(listener: (window: ShellWindow, message: Message) => void) {
    this.#onMessage = listener
  }

  onSyncRequest(listener: (window: ShellWindow, request: string) => string) {
    this.#onSyncRequest = listener
  }

  answerSyncRequest(window: ShellWindow, request: string): string {
    return this.#onSyncRequest(window, request)
  }

  connect(window: ShellWindow, request: IncomingMessage, connection: Duplex, head: Buffer) {
    this.#server.handleUpgrade(request, connection, head, (socket) => {
      // A page that reloads may connect again before its old connection is seen to have ended.
      this.#sockets.get(window.id)?.terminate()
      this.#sockets.set(window.id, socket)
      socket.on('message', (data: Buffer, isBinary) => {
        if (!window.destroyed) this.#onMessage(window, isBinary ? new Uint8Array(data) : data.toString())
      })
      // Malformed and oversized messages end up here; the socket closes by itself.
      socket.on('error', () => {})
      socket.on('close', () => {
        if (this.#sockets.get(window.id) === socket) this.#sockets.delete(window.id)
      })
      for (const message of this.#waiting.get(window.id) ?? []) socket.send(message)
      this.#waiting.delete(window.id)
    })
  }

  forget(pageId: number) {
    this.#sockets.get(pageId)?.terminate()
    this.#sockets.delete(pageId)
    this.#waiting.delete(pageId)
  }
}
