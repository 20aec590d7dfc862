export interface Debounced {
  (): void
  /** Drops the pending run. */
  cancel(): void
}

/** Runs `fn` once a burst of calls has been over for `ms` milliseconds. */
export function debounce(fn: () => void, ms: number): Debounced {
  let timer: NodeJS.Timeout | undefined
  const run = () => {
    clearTimeout(timer)
    timer = setTimeout(fn, ms)
  }
  return Object.assign(run, { cancel: () => clearTimeout(timer) })
}
