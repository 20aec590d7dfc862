export { followDispatcher } from './follow-dispatcher'
export { dispatchIssue, unqueueIssue } from './queue-issue'
