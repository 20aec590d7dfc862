interface FrameBatch<T> {
  /** Replaces the tab's pending value and requests a frame. */
  update(tabId: string, next: (pending: T | undefined) => T): void
  /** Publishes the tab's pending value now. */
  flush(tabId: string): void
  drop(tabId: string): void
}

/** Collects a value per tab and publishes those of all tabs together on the next display frame. */
export function createFrameBatch<T>(publish: (tabId: string, value: T) => void): FrameBatch<T> {
  const pending = new Map<string, T>()
  let frame: number | undefined

  function flush(tabId: string) {
    const value = pending.get(tabId)
    if (value === undefined) return
    drop(tabId)
    publish(tabId, value)
  }

  function drop(tabId: string) {
    pending.delete(tabId)
    if (pending.size > 0 || frame === undefined) return
    cancelAnimationFrame(frame)
    frame = undefined
  }

  return {
    update(tabId, next) {
      pending.set(tabId, next(pending.get(tabId)))
      frame ??= requestAnimationFrame(() => {
        frame = undefined
        for (const id of [...pending.keys()]) flush(id)
      })
    },
    flush,
    drop,
  }
}
