/*
 * Prices usage rows in cents, after turning their bigint token counts into numbers.
 */
import { computeCostCents, type PricingMap, type UsageToPrice } from '@shared/models'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'

export interface Pricing {
  models: PricingMap
  savingsMultiplier: number
}

/** A row as the main process sends it. */
export type UsageRow = Omit<UsageToPrice, keyof TokenCounts> & TokenCounts<bigint> & { model: string }

/**
 * The converted counts are spread last, so that they replace the bigint ones of the row.
 */
export function rowCostCents(row: UsageRow, { models, savingsMultiplier }: Pricing): number {
  return computeCostCents({ ...row, ...tokensOf(row) }, row.model, models, savingsMultiplier)
}

/**
 * Exact up to 2^53 - 1 tokens per kind.
 */
export function tokensOf(row: TokenCounts<bigint>): TokenCounts {
  return mapTokenKinds((kind) => Number(row[kind]))
}

/**
 * Gives 0 for an empty list and does not round.
 */
export function sumCostCents(rows: readonly { costCents: number }[]): number {
  return rows.reduce((sum, { costCents }) => sum + costCents, 0)
}
