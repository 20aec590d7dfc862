/*
 * Imports the session cost view's module on demand, through lazyComponent.
 */
import { lazyComponent } from '@ui/shell'

export const SessionCostView = lazyComponent(async () => ({
  default: (await import('./session/session-cost-view')).SessionCostView,
}))
