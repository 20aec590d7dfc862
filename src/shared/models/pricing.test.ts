import { expect, it } from 'vitest'
import { mapTokenKinds, type TokenCounts } from '../token-counts'
import { getModelRegistry } from './model-registry'
import { buildPricingMultipliers, computeCostCents } from './pricing'

const pricing = buildPricingMultipliers(getModelRegistry('[{"id":"priceless"}]'))
const dollars = (model: string, millions: Partial<TokenCounts>, savings = 1) =>
  computeCostCents(
    mapTokenKinds((kind) => (millions[kind] ?? 0) * 1e6),
    model,
    pricing,
    savings,
  ) / 100

it.each([
  ['claude-opus-5-6', 4],
  ['claude-haiku-4-5', 1],
  ['claude-sonnet-4-6-20270101', 3],
  ['claude-opus-5-6-20260915', 4],
  ['claude-haiku-5-5[1m]', 0.1],
  ['resumed-session', 5],
  ['', 10],
  ['priceless', 0],
])('prices a million input tokens of "%s" at $%d', (model, price) => {
  expect(dollars(model, { inputTokens: 1 })).toBeCloseTo(price)
})

it('takes the known cost at list prices, unless the user has entered prices for the model', () => {
  const own = '[{"id":"claude-opus-5","pricing":{"inputPerMillion":1}},{"id":"claude-sonnet-5","label":"Mine"}]'
  const models = buildPricingMultipliers(getModelRegistry(own))
  const usage = { ...mapTokenKinds(() => 0), inputTokens: 1e6, listCostUsd: 7 }
  const costs = ['claude-opus-5', 'claude-opus-5-7', 'claude-sonnet-5'].map((id) =>
    computeCostCents(usage, id, models, 0.5),
  )
  expect(costs).toEqual([50, 350, 350])
})

it.each([
  { model: 'claude-sonnet-4-6', runtime: 'opencode', costUsd: 0.5, cents: 50 },
  { model: 'claude-sonnet-4-6', runtime: 'opencode', costUsd: 0, cents: 150 },
  { model: 'claude-sonnet-4.6', runtime: 'opencode', costUsd: 0, cents: 150 },
  { model: 'llama-4', runtime: 'opencode', costUsd: 0, cents: 0 },
  { model: 'llama-4', runtime: 'claude', costUsd: 0, cents: 250 },
])('prices $model at $cents cents when $runtime has recorded $costUsd dollars', ({ model, cents, ...recorded }) => {
  const usage = { ...mapTokenKinds(() => 0), inputTokens: 1e6, ...recorded }
  expect(computeCostCents(usage, model, pricing, 0.5)).toBeCloseTo(cents)
})

it('prices each kind of token, and cache writes of unknown lifetime at the 5-minute rate', () => {
  const sonnet = (millions: Partial<TokenCounts>, savings?: number) => dollars('claude-sonnet-4-6', millions, savings)
  expect(sonnet({ outputTokens: 1, cacheReadTokens: 10 }, 0.2)).toBeCloseTo((15 + 3) * 0.2)
  expect(sonnet({ cacheWriteTokens: 10, cacheWrite5mTokens: 3, cacheWrite1hTokens: 2 })).toBeCloseTo(8 * 3.75 + 2 * 6)
  expect(sonnet({ cacheWriteTokens: 1, cacheWrite1hTokens: 2 })).toBeCloseTo(2 * 6)
})
