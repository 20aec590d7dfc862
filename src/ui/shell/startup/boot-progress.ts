import { type BootState, initialBootState, reduceBootEvent } from '@shared/boot-stages'
import type { BootSnapshot } from '@shared/startup'
import { useEffect, useState, useSyncExternalStore } from 'react'

let folded = { events: 0, state: initialBootState }

/** The progress of the main process's start. */
export function useBootProgress(): BootState {
  return useSyncExternalStore(WindowBridge.startup.bootProgress.subscribe, () => {
    const events = WindowBridge.startup.bootProgress.replay()
    if (events.length !== folded.events) {
      folded = { events: events.length, state: events.reduce(reduceBootEvent, initialBootState) }
    }
    return folded.state
  })
}

/** The result of the start; undefined until it is complete. */
export function useBootSnapshot(): BootSnapshot | null {
  const [snapshot, setSnapshot] = useState(() => WindowBridge.startup.getBootSnapshot())
  useEffect(() => {
    const update = () => setSnapshot(WindowBridge.startup.getBootSnapshot())
    update() // One may have come since the first reading.
    return WindowBridge.startup.onBootSnapshot(update)
  }, [])
  return snapshot
}
