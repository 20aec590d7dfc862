import { CONNECTION_LOST } from '@shared/error-message'
import { type BridgeMessage, decode, encode } from '@shared/window-bridge/wire'

type Frame = ReturnType<typeof encode>

/** One try to reach the main process. `closed` comes once, also when it never opened. */
export type OpenLine = (events: {
  opened(send: (frame: Frame) => void): void
  received(frame: string | Uint8Array): void
  closed(): void
}) => void

export interface Connection {
  /** Fails with the main process's own text. */
  request(member: string, args: unknown[]): Promise<unknown>
  /** Sends a command, or subscribes the page to the pushes of a member. */
  tell(message: Extract<BridgeMessage, { kind: 'command' | 'subscribe' | 'unsubscribe' }>): void
  listen(member: string, listener: (...args: never[]) => void): () => void
  /** Tells when the connection is interrupted, and when it is there again. */
  onChange(listener: (isOpen: boolean) => void): () => void
}

const RETRY_MS = 500

/** Messages that are sent while the connection is down are queued. */
export function createConnection(openLine: OpenLine): Connection {
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>()
  const changeListeners = new Set<(isOpen: boolean) => void>()
  const unsent: Frame[] = []
  let send: ((frame: Frame) => void) | undefined
  // After a reload, answers to the page before it may still come.
  let lastId = Math.floor(Math.random() * 2 ** 48)

  const open = () =>
    openLine({
      opened(newSend) {
        send = newSend
        for (const frame of unsent.splice(0)) send(frame)
        for (const listener of changeListeners) listener(true)
      },
      received(frame) {
        const message = decode(frame)
        if (message) receive(message)
      },
      closed() {
        setTimeout(open, RETRY_MS)
        if (!send) return
        send = undefined
        failPending()
        for (const listener of changeListeners) listener(false)
      },
    })

  const failPending = () => {
    for (const { reject } of pending.values()) reject(new Error(CONNECTION_LOST))
    pending.clear()
  }

  const receive = (message: BridgeMessage) => {
    if (message.kind === 'push') {
      for (const listener of [...(listeners.get(message.member) ?? [])]) callSafely(listener, message.args)
    } else if (message.kind === 'answer' || message.kind === 'failure') {
      const request = pending.get(message.id)
      pending.delete(message.id)
      if (message.kind === 'answer') request?.resolve(message.value)
      else request?.reject(new Error(message.message))
    }
  }

  const deliver = (frame: Frame) => {
    if (send) send(frame)
    else unsent.push(frame)
  }

  open()
  return {
    request: (member, args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        const frame = encode({ kind: 'request', id, member, args })
        pending.set(id, { resolve, reject })
        deliver(frame)
      }),
    tell: (message) => deliver(encode(message)),
    listen(member, listener) {
      const own = (...args: unknown[]) => listener(...(args as never[]))
      const all = listeners.get(member) ?? new Set()
      listeners.set(member, all.add(own))
      return () => void all.delete(own)
    },
    onChange(listener) {
      changeListeners.add(listener)
      return () => void changeListeners.delete(listener)
    },
  }
}

/** An error in one listener is the window's to report and keeps nothing from the others. */
function callSafely(listener: (...args: unknown[]) => void, args: unknown[]): void {
  try {
    listener(...args)
  } catch (error) {
    reportError(error)
  }
}

export function webSocketLine(url: string): OpenLine {
  return ({ opened, received, closed }) => {
    const socket = new WebSocket(url)
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => opened((frame) => socket.send(frame))
    socket.onmessage = ({ data }) => received(typeof data === 'string' ? data : new Uint8Array(data))
    socket.onclose = closed
  }
}
