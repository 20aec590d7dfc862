export { followDispatcher } from './follow-dispatcher'
export { giveIssueBack } from './give-issue-back'
export { dispatchIssue, unqueueIssue } from './queue-issue'
