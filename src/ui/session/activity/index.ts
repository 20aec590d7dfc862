export { type ActivityLogEntry, type ActivityType, useAgentTabsStore } from './agent-tabs-store'
export { followActivity } from './follow-activity'
