import type { TokenCounts } from '../token-counts'
import type { ModelRegistryEntry } from './built-in-models'

interface ModelPriceMultipliers {
  /** Dollars per input token. The other prices are multiples of it. */
  inputPrice: number
  outputMult: number
  cw5mMult: number
  cw1hMult: number
  crMult: number
}

/** By model id, in the order of the registry. */
export type PricingMap = ReadonlyMap<string, ModelPriceMultipliers>

const FALLBACK_MODEL = 'claude-opus-4-6'
const FREE: ModelPriceMultipliers = { inputPrice: 0, outputMult: 0, cw5mMult: 0, cw1hMult: 0, crMult: 0 }

export function buildPricingMultipliers(registry: readonly ModelRegistryEntry[]): PricingMap {
  return new Map(
    registry.map(({ id, pricing }) => {
      const input = pricing.inputPerMillion
      if (input <= 0) return [id, FREE]
      const multipliers = {
        inputPrice: input / 1_000_000,
        outputMult: pricing.outputPerMillion / input,
        cw5mMult: pricing.cacheWrite5mPerMillion / input,
        cw1hMult: pricing.cacheWrite1hPerMillion / input,
        crMult: pricing.cacheReadPerMillion / input,
      }
      return [id, multipliers]
    }),
  )
}

/** An unknown model takes the prices of the first model of its family, or else of the fallback model. */
function resolveModelPricing(modelId: string, pricing: PricingMap): ModelPriceMultipliers {
  const exact = pricing.get(modelId)
  if (exact) return exact
  const family = modelId.split('-').slice(0, 3).join('-')
  for (const [id, multipliers] of pricing) {
    if (modelId.startsWith(id) || id.startsWith(family)) return multipliers
  }
  return pricing.get(FALLBACK_MODEL) ?? pricing.values().next().value ?? FREE
}

/** The estimated cost, unrounded. Cache writes of unknown lifetime count at the 5-minute rate. */
export function computeCostCents(
  tokens: TokenCounts,
  modelId: string,
  pricing: PricingMap,
  savingsMultiplier: number,
): number {
  const { inputPrice, outputMult, cw5mMult, cw1hMult, crMult } = resolveModelPricing(modelId, pricing)
  const otherWrites = Math.max(0, tokens.cacheWriteTokens - tokens.cacheWrite5mTokens - tokens.cacheWrite1hTokens)
  const inputEquivalents =
    tokens.inputTokens +
    tokens.outputTokens * outputMult +
    (tokens.cacheWrite5mTokens + otherWrites) * cw5mMult +
    tokens.cacheWrite1hTokens * cw1hMult +
    tokens.cacheReadTokens * crMult
  return inputEquivalents * inputPrice * savingsMultiplier * 100
}
