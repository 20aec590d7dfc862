import { useEffect, useRef } from 'react'

/** One attempt at a time: `begin` aborts the former one, and so do `cancel` and unmounting. */
export function useAttempt() {
  const latest = useRef<AbortController>(undefined)
  useEffect(() => () => latest.current?.abort(), [])
  return {
    begin(): AbortSignal {
      latest.current?.abort()
      latest.current = new AbortController()
      return latest.current.signal
    },
    cancel: () => latest.current?.abort(),
  }
}
