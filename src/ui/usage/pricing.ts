import { buildPricingMultipliers, computeCostCents, getModelRegistry, type PricingMap } from '@shared/models'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'
import { useSettingsStore } from '@ui/project'
import { useMemo } from 'react'

export interface Pricing {
  models: PricingMap
  savingsMultiplier: number
}

/** A row as the main process sends it. `costUsd` is what the runtime itself recorded, if anything. */
export type UsageRow = TokenCounts<bigint> & { model: string; costUsd?: number }

export function usePricing(): Pricing {
  const registry = useSettingsStore(({ global }) => global?.modelRegistry)
  const savingsMultiplier = useSettingsStore(({ global }) => global?.subscriptionSavingsMultiplier ?? 1)
  return useMemo(
    () => ({ models: buildPricingMultipliers(getModelRegistry(registry)), savingsMultiplier }),
    [registry, savingsMultiplier],
  )
}

/** A recorded cost was really paid, so the savings multiplier applies only to estimates. */
export function rowCostCents(row: UsageRow, { models, savingsMultiplier }: Pricing): number {
  return row.costUsd ? row.costUsd * 100 : computeCostCents(tokensOf(row), row.model, models, savingsMultiplier)
}

export function tokensOf(row: TokenCounts<bigint>): TokenCounts {
  return mapTokenKinds((kind) => Number(row[kind]))
}

export function sumCostCents(rows: readonly { costCents: number }[]): number {
  return rows.reduce((sum, { costCents }) => sum + costCents, 0)
}
