/** No agent was started. The same start may succeed later, or in another tab; the message says what was in the way. */
export class StartPostponed extends Error {
  override readonly name = 'StartPostponed'
}

/** No agent was started, since its issue is no longer wanted from it. */
export class IssueWithdrawn extends Error {
  override readonly name = 'IssueWithdrawn'
}
