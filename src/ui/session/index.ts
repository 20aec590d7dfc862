export { useSessionManager } from './follow-project'
