/** In dollars per million tokens. */
interface ModelPricing {
  inputPerMillion: number
  outputPerMillion: number
  cacheWrite5mPerMillion: number
  cacheWrite1hPerMillion: number
  cacheReadPerMillion: number
}

export interface ModelRegistryEntry {
  /** As the provider's API knows it. */
  id: string
  /** Shown in dropdowns. */
  label: string
  /** Shown on tabs, cards and in cost views. */
  friendlyName: string
  description: string
  provider: string
  supportsAdaptiveThinking?: boolean
  supportsEffort?: boolean
  pricing: ModelPricing
  /** The user has entered the prices. */
  hasOwnPricing?: boolean
}

type Prices = [input: number, output: number, cacheWrite5m: number, cacheWrite1h: number, cacheRead: number]

export const DEFAULT_MODEL_REGISTRY: readonly ModelRegistryEntry[] = [
  adaptive('claude-fable-5', 'Fable 5', 'Most capable for demanding reasoning', [10, 50, 12.5, 20, 1]),
  adaptive('claude-opus-5', 'Opus 5', 'Best balance of capability and cost', [5, 25, 6.25, 10, 0.5]),
  adaptive('claude-opus-4-8', 'Opus 4.8', 'Previous-generation Opus', [5, 25, 6.25, 10, 0.5]),
  adaptive('claude-opus-4-7', 'Opus 4.7', 'Previous-generation flagship', [5, 25, 6.25, 10, 0.5]),
  adaptive('claude-sonnet-5', 'Sonnet 5', 'Latest Sonnet — fast and capable', [2, 10, 2.5, 4, 0.2]),
  adaptive('claude-sonnet-4-6', 'Sonnet 4.6', 'Best for everyday tasks', [3, 15, 3.75, 6, 0.3]),
  adaptive('claude-opus-4-6', 'Opus 4.6', 'Legacy flagship', [5, 25, 6.25, 10, 0.5]),
  claude('claude-haiku-4-5-20251001', 'Haiku 4.5', 'Fastest for quick answers', [1, 5, 1.25, 2, 0.1]),
  adaptive('claude-opus-5-6', 'Opus 5.6', 'Newest Opus, for complex work', [4, 20, 5, 8, 0.2]),
  adaptive('claude-fable-5-2', 'Fable 5.2', 'Newest Fable, for the hardest problems', [8, 40, 10, 16, 0.2]),
  adaptive('claude-sonnet-5-6', 'Sonnet 5.6', 'Newest Sonnet, for everyday tasks', [2, 10, 2.5, 4, 0.1]),
  adaptive('claude-haiku-5-5', 'Haiku 5.5', 'Newest Haiku, fast and inexpensive', [0.1, 0.5, 0.125, 0.2, 0.01]),
  gpt('gpt-5.5', 'GPT-5.5', 'Frontier model for complex coding, research, and real-world work', [5, 30, 0, 0, 0.5]),
  gpt('gpt-5.4', 'GPT-5.4', 'Strong model for everyday coding', [2.5, 15, 0, 0, 0.25]),
  gpt('gpt-5.4-mini', 'GPT-5.4 Mini', 'Small, fast, and cost-efficient for simpler tasks', [0.75, 4.5, 0, 0, 0.075]),
  gpt('gpt-5.3-codex', 'GPT-5.3 Codex', 'Coding-optimized model', [1.75, 14, 0, 0, 0.175]),
]

function adaptive(id: string, name: string, description: string, prices: Prices): ModelRegistryEntry {
  return { ...claude(id, name, description, prices), supportsAdaptiveThinking: true, supportsEffort: true }
}

function claude(id: string, name: string, description: string, prices: Prices): ModelRegistryEntry {
  const label = `Claude ${name}`
  return { id, label, friendlyName: name, description, provider: 'anthropic', pricing: toPricing(prices) }
}

function gpt(id: string, name: string, description: string, prices: Prices): ModelRegistryEntry {
  return { id, label: name, friendlyName: name, description, provider: 'openai', pricing: toPricing(prices) }
}

function toPricing([input, output, cacheWrite5m, cacheWrite1h, cacheRead]: Prices): ModelPricing {
  return {
    inputPerMillion: input,
    outputPerMillion: output,
    cacheWrite5mPerMillion: cacheWrite5m,
    cacheWrite1hPerMillion: cacheWrite1h,
    cacheReadPerMillion: cacheRead,
  }
}
