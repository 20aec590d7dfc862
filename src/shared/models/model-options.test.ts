import { expect, it } from 'vitest'
import { normalizeModelChoice, serializeModelPreference } from './model-choice'
import { buildModelOptions, groupedModelOptions } from './model-options'

const provider = (id: string, name: string, models: string[]) => ({
  id,
  name,
  models: Object.fromEntries(models.map((model) => [model, { id: model, name: model }])),
})

it('groups and sorts the catalogue and the connected providers, with the favorites first', () => {
  const providers = [
    provider('anthropic', 'Direct', ['claude-opus-5', 'claude-next']),
    provider('gpt', 'GPT', ['GPT-5.3 Codex', 'GPT-5.4 Mini', 'GPT-5.4 (2026)', 'GPT-5.5']),
    provider('offline', 'Offline', ['unseen']),
  ]
  const favorites = [serializeModelPreference('gpt', 'GPT-5.5'), serializeModelPreference('anthropic', 'claude-opus-5')]
  const [empty, ...rest] = groupedModelOptions(providers, ['anthropic', 'gpt'], 'Default', '', [...favorites, 'gone'])
  const groups = rest.filter((entry) => 'group' in entry)

  expect(empty).toEqual({ value: '', label: 'Default' })
  expect(
    groups.map(({ group, items }) => [group, items.map(({ label }) => label.replace('Claude ', '')).join(', ')]),
  ).toEqual([
    ['Favorites', 'Opus 5, GPT-5.5'],
    [
      'Anthropic',
      'Opus 5.6, Opus 5, Opus 4.8, Opus 4.7, Opus 4.6, Sonnet 5.6, Sonnet 5, Sonnet 4.6, Haiku 5.5, Haiku 4.5, Fable 5.2, Fable 5',
    ],
    ['Direct', 'claude-next'],
    ['GPT', 'GPT-5.5, GPT-5.4 (2026), GPT-5.4 Mini, GPT-5.3 Codex'],
  ])
  const favorite = groups[0]?.items[1]?.value
  expect(favorite).not.toBe(favorites[0])
  expect(normalizeModelChoice(favorite)).toBe(favorites[0])
})

it('still offers a model under Anthropic after an override that gives only its prices', () => {
  const options = buildModelOptions([], [], '[{"id":"claude-opus-5","pricing":{"inputPerMillion":4}}]')
  expect(options.map(({ value, group }) => [value, group])).toEqual(
    buildModelOptions().map(({ value }) => [value, 'Anthropic']),
  )
})
