import { expect, it } from 'vitest'
import { startLineOf, wrapRunCommand } from './shell-lines'

it.each([
  ['linux', `exec sh -c 'echo it'\\''s'\r`],
  ['win32', "echo it's\r"],
])('wraps a run command on %s', (platform, line) => {
  expect(wrapRunCommand("echo it's", platform)).toBe(line)
})

it.each([
  ['linux', String.raw`--model 'opus[1m]' --resume 'it'\''s ’'\\' rm${'\n'}x'`],
  ['win32', "--model 'opus[1m]' --resume 'it''s ’’\\ rm\rx'"],
])('lets nothing in a prompt end its quotation on %s', (platform, options) => {
  const line = startLineOf(['--model', 'opus[1m]', '--resume', "it's ’\\\x03\trm\r\nx\x1b"], platform)
  expect(line).toBe(` clear; claude ${options}; exit\r`)
})

it('breaks a long prompt into lines that a terminal does not cut', () => {
  const line = startLineOf(['€'.repeat(2000)], 'darwin')
  expect(Math.max(...line.split('\n').map((piece) => new TextEncoder().encode(piece).length))).toBeLessThan(1024)
  expect(line.replaceAll("'\\\n'", '')).toContain(`'${'€'.repeat(2000)}'`)
})
