import { unlessAborted } from '@main/core/waiting'

interface Start<Result> {
  result: Promise<Result>
  waiting: number
  abandoned: AbortController
}

/**
 * Lets callers share one start, which is aborted once all of them have given up. The returned function joins the start in
 * progress, or begins this one. A caller without a signal never gives up.
 */
export function createSharedStart<Result>() {
  let current: Start<Result> | undefined

  function begin(launch: (abandoned: AbortSignal) => Promise<Result>): Start<Result> {
    const abandoned = new AbortController()
    const start = { result: launch(abandoned.signal), waiting: 0, abandoned }
    const forget = () => {
      if (current === start) current = undefined
    }
    start.result.then(forget, forget)
    return start
  }

  return async (launch: (abandoned: AbortSignal) => Promise<Result>, signal?: AbortSignal): Promise<Result> => {
    current ??= begin(launch)
    const start = current
    start.waiting++
    if (!signal) return start.result
    try {
      return await unlessAborted(signal, start.result)
    } catch (error) {
      if (signal.aborted && --start.waiting === 0) {
        // Whoever asks from now on needs another one.
        if (current === start) current = undefined
        start.abandoned.abort(signal.reason)
      }
      throw error
    }
  }
}
