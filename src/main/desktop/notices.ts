/** Listeners by the name of the notice they wait for. */
export class Notices<Table extends { [N in keyof Table]: unknown[] }> {
  readonly #listeners: { [N in keyof Table]?: Set<(...args: Table[N]) => void> } = {}

  on<N extends keyof Table>(notice: N, listener: (...args: Table[N]) => void): () => void {
    const all = this.#listeners[notice] ?? new Set()
    this.#listeners[notice] = all
    // Wrapped, so that the same function can listen twice and each removal takes back its own.
    const own = (...args: Table[N]) => listener(...args)
    all.add(own)
    return () => void all.delete(own)
  }

  emit<N extends keyof Table>(notice: N, ...args: Table[N]): void {
    for (const listener of [...(this.#listeners[notice] ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        throwUncaught(error)
      }
    }
  }
}

/** Calls `announce` with an event, and tells whether a listener has held back what it announces. */
export function isHeldBack(announce: (event: { hold(): void }) => void): boolean {
  let held = false
  announce({
    hold() {
      held = true
    },
  })
  return held
}

/** One listener's error is uncaught like any other, but keeps nothing from the remaining listeners. */
export function throwUncaught(error: unknown): void {
  setImmediate(() => {
    throw error
  })
}
