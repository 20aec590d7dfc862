import { expect, it } from 'vitest'
import { getModelRegistry, validateModelRegistryJson } from './model-registry'

it.each([
  ['[{"id":"a"},{"id":"b","label":1}]', undefined],
  ['[]', undefined],
  ['[', 'Invalid JSON'],
  ['{"id":"a"}', 'Must be a JSON array'],
  ['[7]', 'Entry 0 is not an object'],
  ['[{"id":"a"},null]', 'Entry 1 is not an object'],
  ['[{"id":""}]', 'Entry 0 must have a non-empty "id" string'],
  ['[{"label":"a"}]', 'Entry 0 must have a non-empty "id" string'],
  ['[{"id":"a","pricing":{"inputPerMillion":0,"note":"free"}}]', undefined],
  ['[{"id":"a","pricing":{"inputPerMillion":"7"}}]', 'Entry 0 must have a number of 0 or more as "inputPerMillion"'],
  ['[{"id":"a","pricing":{"outputPerMillion":-5}}]', 'Entry 0 must have a number of 0 or more as "outputPerMillion"'],
])('finds what is wrong with %s', (text, fault) => {
  expect(validateModelRegistryJson(text)).toBe(fault)
})

it("lays the user's models over the built-in ones, and prices what has no price at zero", () => {
  const builtIn = getModelRegistry()
  const models = getModelRegistry(
    JSON.stringify([
      { id: 'new', label: 'First' },
      null,
      { id: 'claude-opus-5', label: 'Mine' },
      { id: 'hidden', provider: 'openai' },
      { id: 'new', label: 'Second', pricing: { inputPerMillion: 3 } },
    ]),
  )
  expect(models.map(({ id }) => id)).toEqual([...builtIn.map(({ id }) => id), 'new'])
  expect(models[1]).toMatchObject({ label: 'Mine', provider: '', pricing: { inputPerMillion: 0 } })
  expect(models[1]?.supportsEffort).toBeUndefined()
  expect(models.at(-1)).toMatchObject({ label: 'Second', pricing: { inputPerMillion: 3, cacheReadPerMillion: 0 } })
  for (const unusable of ['[', '{"id":"a"}']) expect(getModelRegistry(unusable)).toEqual(builtIn)
})
