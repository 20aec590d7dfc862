import { expect, it } from 'vitest'
import { validateModelRegistryJson } from './model-registry'

it.each([
  ['[{"id":"a"},{"id":"b","label":1}]', undefined],
  ['[]', undefined],
  ['[', 'Invalid JSON'],
  ['{"id":"a"}', 'Must be a JSON array'],
  ['[7]', 'Entry 0 is not an object'],
  ['[{"id":"a"},null]', 'Entry 1 is not an object'],
  ['[{"id":""}]', 'Entry 0 must have a non-empty "id" string'],
  ['[{"label":"a"}]', 'Entry 0 must have a non-empty "id" string'],
])('finds what is wrong with %s', (text, fault) => {
  expect(validateModelRegistryJson(text)).toBe(fault)
})
