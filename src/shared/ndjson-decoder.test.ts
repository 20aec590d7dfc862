import { expect, it } from 'vitest'
import { NdjsonDecoder } from './ndjson-decoder'

const accented = Buffer.from('"é"\n')

it.each([
  { name: 'several in one read', pieces: ['1\n2\n3'], values: [1, 2] },
  { name: 'one over several reads', pieces: ['{"a"', ':', '1}', '\n'], values: [{ a: 1 }] },
  { name: 'a character cut in half', pieces: [accented.subarray(0, 2), accented.subarray(2)], values: ['é'] },
  { name: 'blank and broken ones between', pieces: ['1\n\n  \n{nonsense\n2\n'], values: [1, 2] },
  { name: "one with another system's line break", pieces: ['"a\u2028b"\r\n'], values: ['a\u2028b'] },
  { name: 'one that is too long', pieces: ['"12345', '678', '90', '1"\n2\n'], maxLineLength: 8, values: [2] },
])('delivers lines whole and in order: $name', ({ pieces, values, maxLineLength }) => {
  const seen: unknown[] = []
  const decoder = new NdjsonDecoder({ maxLineLength })
  decoder.onMessage((value) => seen.push(value))
  for (const piece of pieces) decoder.feed(Buffer.from(piece))
  expect(seen).toEqual(values)
})
