export { SessionCostView, UsageView } from './lazy-views'
export { UsageHeader } from './usage-header'
export { resetToTable } from './usage-store'
