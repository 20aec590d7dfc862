import { expect, it } from 'vitest'
import { parseOscSequences } from './prompt-markers'

it('takes markers out of the output, also one that is split between two chunks', () => {
  const first = parseOscSequences('a\x1b]7337;/x;feat;a\x07b\x1b]7337;/ho')
  expect(first).toEqual({ text: 'ab', infos: [{ cwd: '/x', branch: 'feat;a' }], pending: '\x1b]7337;/ho' })
  const second = parseOscSequences(`${first.pending}me\x07$ `)
  expect(second).toEqual({ text: '$ ', infos: [{ cwd: '/home', branch: '' }], pending: '' })
})

it('does not hold output back behind a marker that never ends', () => {
  const text = 'x'.repeat(10_000)
  expect(parseOscSequences(`\x1b]7337;${text}`)).toEqual({ text, infos: [], pending: '' })
})
