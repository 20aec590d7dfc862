export { clearAllInflightDispatches } from './tabs/tab-records'
