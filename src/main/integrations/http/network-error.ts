/** Joins the messages of an error and its causes: `fetch` names the real problem, such as an unknown host, only there. */
export function describeNetworkError(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  // Node throws an AggregateError without a message when every address of a host refuses the connection.
  const message = error.message || (error as NodeJS.ErrnoException).code || error.name
  return error.cause === undefined ? message : `${message} → ${describeNetworkError(error.cause)}`
}
