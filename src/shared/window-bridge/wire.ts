/** The messages between a page and the main process. */
export type BridgeMessage =
  | { kind: 'request'; id: number; member: string; args: unknown[] }
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'command'; member: string; args: unknown[] }
  | { kind: 'push'; member: string; args: unknown[] }
  | { kind: 'subscribe' | 'unsubscribe'; member: string }

/** The start of the path leads to a value that JSON cannot hold: so many bytes, or `undefined` for null. */
type Extra = [path: string[], length: number | null]

const HEAD_LENGTH = 4
const encoder = new TextEncoder()
const decoder = new TextDecoder()

/** A text when the message is plain JSON, else one frame: the length of the JSON, the JSON, the bytes. */
export function encode(message: BridgeMessage): string | Uint8Array<ArrayBuffer> {
  if (isJson(message)) return JSON.stringify(message)

  const extras: Extra[] = []
  const bytes: Uint8Array[] = []
  const plain = toPlain(message, [], extras, bytes) as object
  const json = JSON.stringify({ ...plain, extras })
  if (bytes.length === 0) return json

  const head = encoder.encode(json)
  const length = bytes.reduce((sum, part) => sum + part.length, HEAD_LENGTH + head.length)
  const frame = new Uint8Array(length)
  new DataView(frame.buffer).setUint32(0, head.length)
  frame.set(head, HEAD_LENGTH)
  let end = HEAD_LENGTH + head.length
  for (const part of bytes) {
    frame.set(part, end)
    end += part.length
  }
  return frame
}

/** Undefined when the frame holds no message. Byte arrays are views of the frame. */
export function decode(frame: string | Uint8Array): BridgeMessage | undefined {
  try {
    const isText = typeof frame === 'string'
    const headEnd = isText ? 0 : HEAD_LENGTH + new DataView(frame.buffer, frame.byteOffset).getUint32(0)
    const json = isText ? frame : decoder.decode(frame.subarray(HEAD_LENGTH, headEnd))
    const { extras, ...message } = JSON.parse(json)
    let start = headEnd
    for (const [path, length] of (extras ?? []) as Extra[]) {
      if (length === null) put(message, path, undefined)
      else if (isText || !(length >= 0 && start + length <= frame.length)) return undefined
      else put(message, path, frame.subarray(start, start + length))
      start += length ?? 0
    }
    return isMessage(message) ? message : undefined
  } catch {
    return undefined
  }
}

/** Most messages are plain JSON, and checking that first is several times faster than copying a whole board. */
function isJson(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true
  if (value instanceof Uint8Array || value instanceof Error) return false
  if (Array.isArray(value)) return value.every((item) => item !== undefined && isJson(item))
  for (const key in value) if (!isJson(value[key as keyof typeof value])) return false
  return true
}

function toPlain(value: unknown, path: string[], extras: Extra[], bytes: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Uint8Array) {
    extras.push([[...path], value.length])
    bytes.push(value)
    return null
  }
  // The message of an error is no enumerable property, and JSON would leave it out.
  if (value instanceof Error) return toPlain({ ...value, message: value.message }, path, extras, bytes)
  if ('toJSON' in value) return value

  const inside = (key: string, item: unknown) => {
    path.push(key)
    const plain = toPlain(item, path, extras, bytes)
    path.pop()
    return plain
  }
  if (!Array.isArray(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, inside(key, item)]))
  }
  return value.map((item, index) => {
    if (item === undefined) extras.push([[...path, String(index)], null])
    return inside(String(index), item)
  })
}

function put(message: object, path: string[], value: unknown): void {
  let holder = message as Record<string, unknown>
  for (const key of path.slice(0, -1)) holder = ownValue(holder, key) as Record<string, unknown>
  const last = path.at(-1) as string
  ownValue(holder, last)
  holder[last] = value
}

/** Never follows a name into a prototype. */
function ownValue(holder: object, key: string): unknown {
  if (!Object.hasOwn(holder, key)) throw new Error(`No value at ${key}`)
  return holder[key as keyof typeof holder]
}

function isMessage(message: Record<string, unknown>): message is BridgeMessage & Record<string, unknown> {
  const { kind, id, member, args } = message
  switch (kind) {
    case 'request':
      return Number.isSafeInteger(id) && typeof member === 'string' && Array.isArray(args)
    case 'answer':
      return Number.isSafeInteger(id)
    case 'failure':
      return Number.isSafeInteger(id) && typeof message.message === 'string'
    case 'command':
    case 'push':
      return typeof member === 'string' && Array.isArray(args)
    case 'subscribe':
    case 'unsubscribe':
      return typeof member === 'string'
    default:
      return false
  }
}
