import { useSyncExternalStore } from 'react'

const CHECK_MS = 60_000

const listeners = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

/** For components that show times of day, which need a date from the next day on. */
export function useRedrawAtMidnight(): void {
  useSyncExternalStore(followClock, () => new Date().toDateString())
}

/** Not one long timer until midnight: it stands still while the computer sleeps. */
function followClock(listener: () => void): () => void {
  if (listeners.size === 0) timer = setInterval(tellAll, CHECK_MS)
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) clearInterval(timer)
  }
}

function tellAll(): void {
  for (const listener of listeners) listener()
}
