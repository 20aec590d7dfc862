/*
 * Checks that adding entries to a JSON file leaves its line layout as the user had it: `before` is
 * written, edited through `updateJsonFile`, and the raw text is compared with `after`.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { updateJsonFile, withAll } from './json-file'

/**
 * 98 characters, over the limit of 80 for a short list. It stays on one line only because it stood
 * on one before, even though a comma now follows it.
 */
const LONG = `["${'a'.repeat(60)}", "${'b'.repeat(30)}"]`

it.each([
  { layout: 'short lists on one line', before: '"deny": ["a"]', after: '"deny": ["a", "new"],\n  "ask": ["b"]' },
  {
    layout: 'short lists on several lines',
    before: '"deny": [\n    "a"\n  ]',
    after: '"deny": [\n    "a",\n    "new"\n  ],\n  "ask": [\n    "b"\n  ]',
  },
  {
    layout: 'long lines',
    before: `"deny": [],\n  "allow": ${LONG}`,
    after: `"deny": ["new"],\n  "allow": ${LONG},\n  "ask": ["b"]`,
  },
])('keeps the layout of a file with $layout', ({ before, after }) => {
  const folder = temporaryFolder()
  writeFiles(folder, { 'settings.json': `{\n  ${before}\n}\n` })

  updateJsonFile(folder, 'settings.json', (file) => ({
    ...file,
    deny: withAll(file?.deny, ['new']),
    ask: ['b'],
  }))

  expect(readFileSync(join(folder, 'settings.json'), 'utf8')).toBe(`{\n  ${after}\n}\n`)
})
