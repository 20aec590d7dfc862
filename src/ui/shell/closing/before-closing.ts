const pending = new Set<() => Promise<unknown>>()

/**
 * Registers work that must be done before this window closes or the application quits, and returns the function that
 * takes it back. The close waits for it, and does not happen when it fails.
 */
export function beforeClosing(work: () => Promise<unknown>): () => void {
  pending.add(work)
  return () => pending.delete(work)
}

export async function finishBeforeClosing(): Promise<void> {
  await Promise.all([...pending].map((work) => work()))
}
