export { type ActivityLogEntry, type ActivityType, useAgentTabsStore } from './activity-log'
export { followActivity } from './follow-activity'
