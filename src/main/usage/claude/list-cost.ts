import { buildPricingMultipliers, computeCostCents, DEFAULT_MODEL_REGISTRY } from '@shared/models'
import { mapTokenKinds, type TokenCounts, totalInputTokens } from '@shared/token-counts'

const LIST_PRICES = buildPricingMultipliers(DEFAULT_MODEL_REGISTRY)
const WEB_SEARCH_USD = 0.01
const FAST_FACTOR = 2
/** Haiku 5.5 costs more when its context is long. */
const LONG_CONTEXT = { model: 'claude-haiku-5-5', aboveTokens: 100_000, factor: 5 }

/** The cost of one request at Anthropic's list prices, in dollars. */
export function requestListCost(
  tokens: TokenCounts,
  model: string,
  { isFast = false, webSearches = 0 }: { isFast?: boolean; webSearches?: number } = {},
): number {
  const isLong = model.startsWith(LONG_CONTEXT.model) && totalInputTokens(tokens) > LONG_CONTEXT.aboveTokens
  const factor = (isFast ? FAST_FACTOR : 1) * (isLong ? LONG_CONTEXT.factor : 1)
  // Without a cost that `tokens` may carry.
  const counts = mapTokenKinds((kind) => tokens[kind])
  return (computeCostCents(counts, model, LIST_PRICES, 1) / 100) * factor + webSearches * WEB_SEARCH_USD
}
