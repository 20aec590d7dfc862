/** Begins the message with which a window's request for an issue fails that the tracker does not have. */
const ISSUE_NOT_FOUND = /^__ISSUE_NOT_FOUND__:\d+:/

/** Reads the message of a thrown value for people and agents. */
export const errorMessageOf = (error: unknown): string => codedMessageOf(error).replace(ISSUE_NOT_FOUND, '')

/** Reads the message of a thrown value, which may be an error, a text or anything else. It can begin with a code for pages. */
export function codedMessageOf(error: unknown): string {
  if (!error) return 'Unknown error'
  if (typeof error === 'string') return error
  const { message } = error as { message?: unknown }
  if (typeof message === 'string') return message
  try {
    return JSON.stringify(error) ?? 'Unknown error'
  } catch {
    return 'Unknown error'
  }
}

export const CONNECTION_LOST = 'The connection to Ivra was interrupted. Please try again.'

/** Recognises a page's request that has lost its answer. The main process may have carried it out. */
export const isConnectionLostError = (error: unknown) => errorMessageOf(error) === CONNECTION_LOST

/** Recognises the answer of a tracker that has no such issue, in the main process and in pages. */
export const isIssueNotFoundError = (error: unknown) =>
  (error as { code?: unknown } | undefined)?.code === 'ISSUE_NOT_FOUND' || ISSUE_NOT_FOUND.test(codedMessageOf(error))

/** Recognises the answer of a host that knows no such pull request. */
export function isPrNotFoundError(error: unknown): boolean {
  if (!error) return false
  if ((error as { status?: unknown }).status === 404) return true
  return /not found|no such pull request/i.test(errorMessageOf(error))
}
