import { CODEX_ENABLED } from '../codex-flag'
import { DEFAULT_MODEL_REGISTRY, type ModelRegistryEntry } from './built-in-models'

/**
 * The built-in models with the user's own list (the setting `modelRegistry`) laid over them. An entry with a known id
 * replaces that entry whole; new ids follow the built-in ones.
 */
export function getModelRegistry(overridesJson?: string): ModelRegistryEntry[] {
  const byId = new Map(DEFAULT_MODEL_REGISTRY.map((entry) => [entry.id, entry]))
  for (const entry of parseJsonList(overridesJson) as (Partial<ModelRegistryEntry> | null)[]) {
    if (typeof entry?.id === 'string') byId.set(entry.id, withDefaults(entry.id, entry))
  }
  return [...byId.values()].filter(({ provider }) => CODEX_ENABLED || provider !== 'openai')
}

/** Returns the error in the user's list of models, or nothing when the list is valid. */
export function validateModelRegistryJson(text: string): string | undefined {
  let entries: unknown
  try {
    entries = JSON.parse(text)
  } catch {
    return 'Invalid JSON'
  }
  if (!Array.isArray(entries)) return 'Must be a JSON array'

  for (const [index, entry] of entries.entries()) {
    if (typeof entry !== 'object' || entry === null) return `Entry ${index} is not an object`
    if (typeof entry.id !== 'string' || entry.id === '') return `Entry ${index} must have a non-empty "id" string`
    const [badPrice] = Object.entries(entry.pricing ?? {}).find(isBadPrice) ?? []
    if (badPrice) return `Entry ${index} must have a number of 0 or more as "${badPrice}"`
  }
  return undefined
}

const isBadPrice = ([key, value]: [string, unknown]) =>
  key.endsWith('PerMillion') && (typeof value !== 'number' || value < 0)

/** Empty for a text that is no JSON array. */
export function parseJsonList(text: string | undefined): unknown[] {
  try {
    const list: unknown = JSON.parse(text || '[]')
    return Array.isArray(list) ? list : []
  } catch {
    return []
  }
}

/** Apart from the id, every field of a stored entry may be missing or of another type. */
function withDefaults(id: string, entry: Partial<ModelRegistryEntry>): ModelRegistryEntry {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const price = (value: unknown) => (typeof value === 'number' ? value : 0)
  const label = text(entry.label) || id
  return {
    ...entry,
    id,
    label,
    friendlyName: text(entry.friendlyName) || label,
    description: text(entry.description),
    provider: text(entry.provider),
    pricing: {
      inputPerMillion: price(entry.pricing?.inputPerMillion),
      outputPerMillion: price(entry.pricing?.outputPerMillion),
      cacheWrite5mPerMillion: price(entry.pricing?.cacheWrite5mPerMillion),
      cacheWrite1hPerMillion: price(entry.pricing?.cacheWrite1hPerMillion),
      cacheReadPerMillion: price(entry.pricing?.cacheReadPerMillion),
    },
    hasOwnPricing: typeof entry.pricing?.inputPerMillion === 'number',
  }
}
