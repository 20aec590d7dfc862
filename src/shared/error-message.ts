/** What a thrown value says, whatever was thrown. */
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

/** Whether a host's answer means that there is no such pull request. */
export function isPrNotFoundError(error: unknown): boolean {
  if (!error) return false
  if ((error as { status?: unknown }).status === 404) return true
  return /not found|no such pull request/i.test(errorMessageOf(error))
}
