/*
 * Combines the model registry and the savings multiplier from the settings into one memoised
 * pricing object, which stays the same until either changes; without settings the multiplier is 1.
 */
import { buildPricingMultipliers, getModelRegistry } from '@shared/models'
import { useSettingsStore } from '@ui/project'
import { useMemo } from 'react'
import type { Pricing } from './pricing'

export function usePricing(): Pricing {
  const registry = useSettingsStore(({ global }) => global?.modelRegistry)
  const savingsMultiplier = useSettingsStore(({ global }) => global?.subscriptionSavingsMultiplier ?? 1)
  return useMemo(
    () => ({ models: buildPricingMultipliers(getModelRegistry(registry)), savingsMultiplier }),
    [registry, savingsMultiplier],
  )
}
