import { expect, it } from 'vitest'
import { extractJsonStringField } from './json-string-field'

it.each([
  ['{"title": "Pla', 'Pla'],
  ['{"title":', undefined],
  ['{"meta": {"title": "inner", "x": ["]}"]}, "n": 1, "title": "outer"}', 'outer'],
  ['{"kind": "title", "other": "x"}', undefined],
  ['{"title": 5, "other": "x"}', undefined],
  ['{"title": {"a": "b"}, "other": "x"}', undefined],
  ['not JSON', undefined],
])('reads the title of %s', (json, title) => {
  expect(extractJsonStringField(json, 'title')).toBe(title)
})

it('gives a prefix of the value wherever the text is cut off', () => {
  const json = String.raw`{"a": "\"", "title": "\u0041 \"q\"\n\\u\/ \ud83d\ude00"}`
  const { title } = JSON.parse(json)
  for (let end = 0; end < json.length; end++) {
    const read = extractJsonStringField(json.slice(0, end), 'title') ?? ''
    expect(read).toBe(title.slice(0, read.length))
  }
  expect(extractJsonStringField(json, 'title')).toBe(title)
})
