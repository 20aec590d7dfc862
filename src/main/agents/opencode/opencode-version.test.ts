import { expect, it } from 'vitest'
import { isVersion2 } from './opencode-version'

it.each([
  ['1.19.5\n', false],
  ['opencode v2.2.5\n', true],
  ['Using Node.js v20.11.1\n1.19.5\n', false],
  ['', false],
])('recognises version 2 by its output %j: %s', (output, expected) => {
  expect(isVersion2(output)).toBe(expected)
})
