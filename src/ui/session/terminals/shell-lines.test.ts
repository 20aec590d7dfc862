/*
 * Checks the exact text typed into POSIX shells and PowerShell: quoting, control characters and
 * the splitting of long lines.
 */
import { expect, it } from 'vitest'
import { startLineOf, wrapRunCommand } from './shell-lines'

it.each([
  ['linux', `exec sh -c 'echo it'\\''s'\r`],
  ['win32', "echo it's\r"],
])('wraps a run command on %s', (platform, line) => {
  expect(wrapRunCommand("echo it's", platform)).toBe(line)
})

it.each([
  [
    'linux',
    String.raw`claude --model 'opus[1m]' --resume 'it'\''s ’'\\' rm${'\n'}x' --settings "$IVRA_OPTION_FILES/settings"; exit`,
  ],
  [
    'win32',
    `$LASTEXITCODE = 127; claude --model 'opus[1m]' --resume 'it''s ’’\\ rm\nx' --settings "$env:IVRA_OPTION_FILES/settings"; exit $LASTEXITCODE`,
  ],
])('starts Claude Code by a line for the shell of %s', (platform, line) => {
  // The \x03 and the tab together leave one blank, \r and \x1b leave nothing, and the line break
  // stays.
  const args = ['--model', 'opus[1m]', '--resume', "it's ’\\\x03\trm\r\nx\x1b"]
  expect(startLineOf(args, { settings: '{}' }, platform)).toBe(` clear; ${line}\r`)
})

it('breaks a long command into lines that a terminal does not cut', () => {
  // '€' takes three bytes, so a piece ends after 300 of them. The first line has 12 + 900 + 2 =
  // 914 bytes.
  const line = wrapRunCommand('€'.repeat(2000), 'darwin')
  expect(Math.max(...line.split('\n').map((piece) => new TextEncoder().encode(piece).length))).toBeLessThan(1024)
  expect(line.replaceAll("'\\\n'", '')).toContain(`'${'€'.repeat(2000)}'`)
})
