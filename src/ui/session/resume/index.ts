export { followSessions } from './follow-sessions'
