export { ActivitySidebar } from './activity-sidebar'
export { AlwaysAllowButton } from './always-allow-button'
