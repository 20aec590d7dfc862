import { expect, it } from 'vitest'
import { isFileEditTool, isFileWritingTool } from './tool-names'

it.each([
  ['Write', true, true],
  ['mcp__fs__Edit', true, true],
  ['apply_patch', true, true],
  ['mcp__fs__MultiEdit', false, true],
  ['mcp__my_server__edit', false, false],
  ['Patch', false, false],
])('%s edits one file: %s, writes files: %s', (name, edits, writes) => {
  expect([isFileEditTool(name), isFileWritingTool(name)]).toEqual([edits, writes])
})
