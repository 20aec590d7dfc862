/*
 * Sends messages through `encode` and `decode` and expects them back unchanged, then gives
 * `decode` malformed frames, for which it has to return undefined rather than throw. Two small
 * builders make those frames, with control over the length field, the bytes at the end and the
 * `extras` list.
 */
import { expect, it } from 'vitest'
import { type BridgeMessage, decode, encode } from './wire'

/**
 * The wire code checks only that a member's name is a string and never looks it up, so any name
 * would do.
 */
const command = (...args: unknown[]): BridgeMessage => ({ kind: 'command', member: 'openHelp', args })
/**
 * 200 followed by 255 is not valid UTF-8, so these bytes would be damaged if they ever passed
 * through text.
 */
const bytes = new Uint8Array([0, 200, 255, 10])

it.each([
  { name: 'plain values', sent: command('ü\u0000"', 1.5, null, { labels: [] }), isText: true },
  { name: 'missing arguments', sent: command(undefined, undefined, 'accounts'), isText: true },
  { name: 'a name that JavaScript knows', sent: command(JSON.parse('{"__proto__":{"a":1},"extras":2}')), isText: true },
  { name: 'bytes', sent: command('getSettings', bytes, new Uint8Array()), isText: false },
  { name: 'bytes deep inside', sent: command({ list: ['a', { icon: bytes }, undefined] }), isText: false },
  { name: 'an answer without a value', sent: { kind: 'answer', id: 2 ** 48 } as const, isText: true },
])('$name arrive as they were sent', ({ sent, isText }) => {
  const frame = encode(sent)

  // Undefined arguments still travel as text: they are listed in `extras` with a null length and
  // add no bytes.
  expect(typeof frame === 'string').toBe(isText)
  // Strict equality matters, since `toEqual` would take a lost undefined property for an equal
  // one.
  expect(decode(frame)).toStrictEqual(sent)
})

it('bytes of a larger buffer arrive alone, also when the frame lies inside one', () => {
  // Characters 7 to 11 are "bytes"; encoding the whole underlying buffer would send its neighbours
  // too.
  const frame = encode(command(Buffer.from('before bytes after').subarray(7, 12))) as Uint8Array
  const received = new Uint8Array(frame.length + 5)
  // The frame now starts at offset 5, so reading the length from the start of the buffer would
  // give zero.
  received.set(frame, 5)

  expect(decode(received.subarray(5))).toStrictEqual(command(new TextEncoder().encode('bytes')))
})

it('an error keeps its message and its code', () => {
  const error = Object.assign(new Error('No transcript'), { code: 'TRANSCRIPT_NOT_FOUND' })

  // The error arrives as a plain object, without its class or stack.
  expect(decode(encode(command({ tabId: 'a', error })))).toStrictEqual(
    command({ tabId: 'a', error: { message: 'No transcript', code: 'TRANSCRIPT_NOT_FOUND' } }),
  )
})

/**
 * `headLength` may contradict the real length. The default is right only for ASCII, where
 * characters and bytes are equal in number.
 */
const binary = (json: string, headLength = json.length, tail = 0) => {
  const frame = new Uint8Array(4 + json.length + tail)
  new DataView(frame.buffer).setUint32(0, headLength)
  frame.set(new TextEncoder().encode(json), 4)
  return frame
}
const withExtras = (extras: string) => `{"kind":"command","member":"m","args":[1],"extras":${extras}}`

// Among the `extras`, "length" is an own property of `args`, but setting it to undefined throws.
// Four bytes claimed in a text frame have nowhere to come from; with a tail of four bytes, a
// length of 9 runs past the end and -1 is refused.
it.each([
  '',
  'no JSON',
  'null',
  '[]',
  '{"kind":"request","id":"1","member":"m","args":[]}',
  '{"kind":"request","id":1,"member":"m","args":{"length":1}}',
  '{"kind":"toString"}',
  withExtras('7'),
  withExtras('[[[],null]]'),
  withExtras('[[["args","7"],null]]'),
  withExtras('[[["args","length"],null]]'),
  withExtras('[[["__proto__","polluted"],null]]'),
  withExtras('[[["args","constructor","prototype","polluted"],null]]'),
  withExtras('[[["args","0"],4]]'),
  new Uint8Array(3),
  binary('{}', 2 ** 32 - 1),
  binary(withExtras('[[["args","0"],9]]'), undefined, 4),
  binary(withExtras('[[["args","0"],-1]]'), undefined, 4),
])('%s is no message', (frame) => {
  expect(decode(frame)).toBeUndefined()
  // A write that had reached `Object.prototype` would show up on any fresh object.
  expect({}).not.toHaveProperty('polluted')
})
