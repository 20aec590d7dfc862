import type { OpenCodeProvider } from '../agent-sessions'
import type { ModelRegistryEntry } from './built-in-models'
import { parseModelPreference, serializeModelPreference } from './model-choice'
import { getModelRegistry } from './model-registry'

interface ModelSelectItem {
  /** A model choice. */
  value: string
  label: string
}

export interface ModelOption extends ModelSelectItem {
  group: string
  description?: string
  supportsAdaptiveThinking?: boolean
  supportsEffort?: boolean
}

/** The form that dropdowns take. */
export type ModelSelectData = (ModelSelectItem | { group: string; items: ModelSelectItem[] })[]

const MODEL_SIZE_TIERS = new Map([
  ['max', 3],
  ['mini', 1],
  ['spark', 0],
])
const DEFAULT_MODEL_SIZE_TIER = 2

/** The catalogue, then the models of the connected OpenCode providers that it lacks. */
export function buildModelOptions(
  providers: OpenCodeProvider[] = [],
  connected: string[] = [],
  overridesJson?: string,
): ModelOption[] {
  const options = new Map(modelEntriesToOptions(getModelRegistry(overridesJson)).map((each) => [each.value, each]))
  for (const provider of providers.filter(({ id }) => connected.includes(id))) {
    for (const model of Object.values(provider.models)) {
      const value = serializeModelPreference(provider.id, model.id)
      if (!options.has(value)) options.set(value, { value, label: model.name, group: provider.name })
    }
  }
  return [...options.values()]
}

/** The empty choice (when it has a label), the favorites, then one sorted group per provider. */
export function groupedModelOptions(
  providers: OpenCodeProvider[] | undefined,
  connected: string[] | undefined,
  emptyLabel?: string,
  overridesJson?: string,
  favorites: string[] = [],
): ModelSelectData {
  const options = buildModelOptions(providers, connected, overridesJson)
  const data: ModelSelectData = emptyLabel === undefined ? [] : [{ value: '', label: emptyLabel }]

  // A dropdown refuses two items with the same value, so favorites get an extra key.
  const favoriteItems = options
    .filter(({ value }) => favorites.includes(value))
    .map(({ value, label }) => ({
      value: JSON.stringify({ ...parseModelPreference(value), category: 'favorite' }),
      label,
    }))
  if (favoriteItems.length > 0) data.push({ group: 'Favorites', items: favoriteItems })

  for (const group of new Set(options.map((option) => option.group))) {
    const items = options.filter((option) => option.group === group).map(({ value, label }) => ({ value, label }))
    data.push({ group, items: sortModels(items) })
  }
  return data
}

/** Families with the newest model first; within a family the newest and then the largest model. */
export function sortModels<Item extends { label: string }>(items: Item[]): Item[] {
  const parsed = items.map((item) => ({ item, ...parseModelLabel(item.label) }))
  const newest = new Map<string, number>()
  for (const { subfamily, version } of parsed) newest.set(subfamily, Math.max(newest.get(subfamily) ?? 0, version))
  return parsed
    .sort(
      (a, b) =>
        (newest.get(b.subfamily) ?? 0) - (newest.get(a.subfamily) ?? 0) ||
        a.subfamily.localeCompare(b.subfamily) ||
        b.version - a.version ||
        b.sizeTier - a.sizeTier,
    )
    .map(({ item }) => item)
}

function modelEntriesToOptions(entries: ModelRegistryEntry[]): ModelOption[] {
  return entries.map(({ id, label, description, supportsAdaptiveThinking, supportsEffort, ...entry }) => {
    // A user's entry may name no provider, and agents ignore a model choice without one.
    const provider = entry.provider || 'anthropic'
    return {
      value: serializeModelPreference(provider, id),
      label,
      group: provider === 'anthropic' ? 'Anthropic' : provider,
      description,
      supportsAdaptiveThinking,
      supportsEffort,
    }
  })
}

/** "Claude Opus 4.8" is version 4.8 of the subfamily "opus". */
function parseModelLabel(label: string): { subfamily: string; version: number; sizeTier: number } {
  const name = label.replace(/\s*\([^)]*\)/g, '').trim()
  const version = /\d+(\.\d+)?/.exec(name)?.[0] ?? ''
  const words = name.replace(version, '').toLowerCase().split(/[-_ ]/).filter(Boolean).slice(1)
  const size = words.findLast((word) => MODEL_SIZE_TIERS.has(word)) ?? ''
  return {
    subfamily: words.filter((word) => !MODEL_SIZE_TIERS.has(word)).join(' '),
    version: Number(version),
    sizeTier: MODEL_SIZE_TIERS.get(size) ?? DEFAULT_MODEL_SIZE_TIER,
  }
}
