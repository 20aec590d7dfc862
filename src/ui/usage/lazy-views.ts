/*
 * Imports either usage view on demand, handing its named export over as the default.
 */
import { lazyComponent } from '@ui/shell'

export const UsageView = lazyComponent(async () => ({ default: (await import('./usage-view')).UsageView }))
export const SessionCostView = lazyComponent(async () => ({
  default: (await import('./session/session-cost-view')).SessionCostView,
}))
