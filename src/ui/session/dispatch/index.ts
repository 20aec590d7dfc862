export { dispatchIssue, unqueueIssue } from './queue-issue'
