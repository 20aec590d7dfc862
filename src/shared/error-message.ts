/** Reads the message of a thrown value, which may be an error, a text or anything else. */
export function errorMessageOf(error: unknown): string {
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

/** Recognises the answer of a tracker that has no such issue. */
export const isIssueNotFoundError = (error: unknown) => errorMessageOf(error).startsWith('__ISSUE_NOT_FOUND__:')

/** Recognises the answer of a host that knows no such pull request. */
export function isPrNotFoundError(error: unknown): boolean {
  if (!error) return false
  if ((error as { status?: unknown }).status === 404) return true
  return /not found|no such pull request/i.test(errorMessageOf(error))
}
