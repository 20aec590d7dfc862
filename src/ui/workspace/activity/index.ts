export { ActivitySidebar } from './activity-sidebar'
