export { SessionCostView } from './session/session-cost-view'
export { UsageHeader } from './usage-header'
export { resetToTable } from './usage-store'
export { UsageView } from './usage-view'
