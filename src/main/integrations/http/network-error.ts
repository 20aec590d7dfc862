/** A failed request tells only in its causes what went wrong, such as an unknown host. */
export function describeNetworkError(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  // When every address of a host refuses, the error that gathers the refusals has no text of its own.
  const message = error.message || (error as NodeJS.ErrnoException).code || error.name
  return error.cause === undefined ? message : `${message} → ${describeNetworkError(error.cause)}`
}
