import { expect, it } from 'vitest'
import { CappedChunkBuffer } from './capped-chunk-buffer'

it.each([
  { what: 'drops the oldest chunks', chunks: ['1234', '5678', '90ab'], kept: '567890ab' },
  { what: 'keeps the tail of a chunk above the cap', chunks: ['x', '0123456789ab'], kept: '23456789ab' },
  {
    what: 'keeps the last switch of each mode in what it drops',
    chunks: ['\x1b[?1049h', '\x1b[?25;1h', '\x1b[?25l', '0123456789'],
    kept: '\x1b[?1049h\x1b[?25l\x1b[?1h0123456789',
  },
])('$what', ({ chunks, kept }) => {
  const buffer = new CappedChunkBuffer(10)
  for (const chunk of chunks) buffer.push(chunk)
  expect([buffer.flush(), buffer.flush()]).toEqual([kept, ''])
})
