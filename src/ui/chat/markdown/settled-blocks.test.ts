/*
 * Joins the blocks of each case and expects the splitter to cut the text in the same places, so
 * that no character is lost or moved.
 */
import { expect, it } from 'vitest'
import { splitSettledBlocks } from './settled-blocks'

// In the second case the backticks do not close the tilde fence, so the blank line after them
// makes no cut.
it.each([
  { what: 'paragraphs', blocks: ['# A\n\n', 'b\nc\n\n\n', 'd\n\n'] },
  { what: 'code with blank lines', blocks: ['```ts\na\n\nb\n```\n\n', '~~~\n```\n\nopen'] },
  { what: 'a fence inside a longer one', blocks: ['````md\n```\n\na\n```\n````\n\n', 'b'] },
  { what: 'inline code at the start of a line', blocks: ['```a``` b\n\n', 'c'] },
  { what: 'a loose list', blocks: ['a\n\n', '1. b\n\n   more\n\n2. c\n\n', 'd'] },
  { what: 'a list whose next number is half written', blocks: ['1. a\n\n2'] },
])('cuts $what only between whole blocks', ({ blocks }) => {
  expect(splitSettledBlocks(blocks.join(''))).toEqual(blocks)
})
