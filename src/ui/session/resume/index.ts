export { followSessions } from './follow-sessions'
export { hasFailedToResume, retryResume } from './retry-resume'
