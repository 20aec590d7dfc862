import type { TokenCounts } from '../token-counts'
import type { ModelRegistryEntry } from './built-in-models'

interface ModelPriceMultipliers {
  /** Dollars per input token. The other prices are multiples of it. */
  inputPrice: number
  outputMult: number
  cw5mMult: number
  cw1hMult: number
  crMult: number
  /** The user has entered these prices, so they count more than Anthropic's list prices. */
  isOwn?: boolean
}

/** By model id, in the order of the registry. */
export type PricingMap = ReadonlyMap<string, ModelPriceMultipliers>

const FALLBACK_MODEL = 'claude-opus-4-6'
const FREE: ModelPriceMultipliers = { inputPrice: 0, outputMult: 0, cw5mMult: 0, cw1hMult: 0, crMult: 0 }

export function buildPricingMultipliers(registry: readonly ModelRegistryEntry[]): PricingMap {
  return new Map(
    registry.map(({ id, pricing, hasOwnPricing: isOwn }) => {
      const input = pricing.inputPerMillion
      if (input <= 0) return [id, { ...FREE, isOwn }]
      const multipliers = {
        inputPrice: input / 1_000_000,
        outputMult: pricing.outputPerMillion / input,
        cw5mMult: pricing.cacheWrite5mPerMillion / input,
        cw1hMult: pricing.cacheWrite1hPerMillion / input,
        crMult: pricing.cacheReadPerMillion / input,
        isOwn,
      }
      return [id, multipliers]
    }),
  )
}

/**
 * A model that is not in the registry, such as one with a date in its id, takes the prices of the model of its family
 * whose id has the longest beginning in common with it.
 */
function findModelPricing(modelId: string, pricing: PricingMap): ModelPriceMultipliers | undefined {
  const exact = pricing.get(modelId)
  if (exact) return exact
  // As GitHub Copilot writes them: "claude-sonnet-4.6".
  if (/^claude-.*\./.test(modelId)) return findModelPricing(modelId.replaceAll('.', '-'), pricing)
  const family = modelId.split('-').slice(0, 3).join('-')
  const [closest] = [...pricing.keys()]
    .filter((id) => modelId.startsWith(id) || id.startsWith(family))
    .sort((a, b) => commonLength(b, modelId) - commonLength(a, modelId))
  return closest === undefined ? undefined : pricing.get(closest)
}

function commonLength(a: string, b: string): number {
  let length = 0
  while (length < a.length && a[length] === b[length]) length++
  return length
}

export interface UsageToPrice extends TokenCounts {
  runtime?: string
  /** What the runtime itself recorded, if anything. */
  costUsd?: number
  /** At Anthropic's list prices; 0 when unknown. */
  listCostUsd?: number
}

/**
 * The cost, unrounded: as recorded or at list prices where it is known, otherwise estimated from the tokens. Cache writes
 * of unknown lifetime count at the 5-minute rate.
 */
export function computeCostCents(
  usage: UsageToPrice,
  modelId: string,
  pricing: PricingMap,
  savingsMultiplier: number,
): number {
  // A recorded cost was really paid, so the savings multiplier does not apply to it.
  if (usage.costUsd) return usage.costUsd * 100
  if (usage.listCostUsd && !pricing.get(modelId)?.isOwn) return usage.listCostUsd * savingsMultiplier * 100
  const known = findModelPricing(modelId, pricing)
  // OpenCode records 0 for free and local models, and also for subscriptions, which are estimated like those of Claude.
  if (!known && usage.runtime === 'opencode') return 0
  const fallback = pricing.get(FALLBACK_MODEL) ?? pricing.values().next().value ?? FREE
  const { inputPrice, outputMult, cw5mMult, cw1hMult, crMult } = known ?? fallback
  const otherWrites = Math.max(0, usage.cacheWriteTokens - usage.cacheWrite5mTokens - usage.cacheWrite1hTokens)
  const inputEquivalents =
    usage.inputTokens +
    usage.outputTokens * outputMult +
    (usage.cacheWrite5mTokens + otherWrites) * cw5mMult +
    usage.cacheWrite1hTokens * cw1hMult +
    usage.cacheReadTokens * crMult
  return inputEquivalents * inputPrice * savingsMultiplier * 100
}
