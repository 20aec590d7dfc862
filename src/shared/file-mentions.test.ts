import { expect, it } from 'vitest'
import { extractFileMentions } from './file-mentions'

it.each([
  ['Look at @README.md.', ['README.md']],
  ['@.gitignore, @docs/größe.md and @docs/größe.md...', ['.gitignore', 'docs/größe.md']],
  ['ada@example.com @ @.', []],
])('finds the mentions in "%s"', (text, paths) => {
  expect(extractFileMentions(text)).toEqual(paths)
})
