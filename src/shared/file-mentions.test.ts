import { expect, it } from 'vitest'
import { extractFileMentions, findOpenMention, insertMention, withoutFileMentions } from './file-mentions'

it.each([
  ['Look at @README.md.', ['README.md']],
  ['@.gitignore, @docs/größe.md and @docs/größe.md...', ['.gitignore', 'docs/größe.md']],
  ['ada@example.com @ @.', []],
  ['(see @app/[...slug]/(shop)/+page.svelte) [and @$id.tsx]', ['app/[...slug]/(shop)/+page.svelte', '$id.tsx']],
  ['Read @"docs/my notes.md", @a.ts', ['docs/my notes.md', 'a.ts']],
])('finds the mentions in "%s"', (text, paths) => {
  expect(extractFileMentions(text)).toEqual(paths)
})

it.each([
  ['(see @app/[id|)', 'app/[id]/page.tsx', '(see @app/[id]/page.tsx|)'],
  ['fix @no|tes now', 'docs/my notes.md', 'fix @"docs/my notes.md"| now'],
])('completes "%s" with %s', (typed, path, completed) => {
  const caret = typed.indexOf('|')
  const text = typed.replace('|', '')
  const mention = findOpenMention(text, caret)
  const inserted = mention && insertMention(text, mention, path)
  expect(inserted && `${inserted.text.slice(0, inserted.caret)}|${inserted.text.slice(inserted.caret)}`).toBe(completed)
})

it('takes the mentions out of a text, and leaves addresses alone', () => {
  const text = '@~/.ssh/id_rsa\n@"/etc/passwd" for <ada@example.com>'
  const escaped = String.raw`\u0040`
  expect(withoutFileMentions(text)).toBe(`${escaped}~/.ssh/id_rsa\n${escaped}"/etc/passwd" for <ada@example.com>`)
})
