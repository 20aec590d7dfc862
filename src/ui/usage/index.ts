export { SessionCostView } from './lazy-session-cost-view'
export { UsageHeader } from './usage-header'
export { resetToTable } from './usage-store'
export { UsageView } from './usage-view'
