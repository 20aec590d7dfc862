import { computeCostCents, type PricingMap } from '@shared/models'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'

export interface Pricing {
  models: PricingMap
  savingsMultiplier: number
}

/** A row as the main process sends it. `costUsd` is what the runtime itself recorded, if anything. */
export type UsageRow = TokenCounts<bigint> & { model: string; costUsd?: number; listCostUsd?: number }

/** A recorded cost was really paid, so the savings multiplier does not apply to it. */
export function rowCostCents(row: UsageRow, { models, savingsMultiplier }: Pricing): number {
  if (row.costUsd) return row.costUsd * 100
  return computeCostCents({ ...tokensOf(row), listCostUsd: row.listCostUsd }, row.model, models, savingsMultiplier)
}

export function tokensOf(row: TokenCounts<bigint>): TokenCounts {
  return mapTokenKinds((kind) => Number(row[kind]))
}

export function sumCostCents(rows: readonly { costCents: number }[]): number {
  return rows.reduce((sum, { costCents }) => sum + costCents, 0)
}
