/*
 * Loads the snapshots once, then lets each pushed map replace the whole state.
 */
import type { DiagnosticsMap } from '@shared/diagnostics'
import { useEffect, useState } from 'react'

/** The latest snapshot of each open project window. */
export function useDiagnostics(): DiagnosticsMap {
  const [snapshots, setSnapshots] = useState<DiagnosticsMap>({})

  useEffect(() => {
    let stop = () => {}
    let isGone = false
    async function follow() {
      setSnapshots((await WindowBridge.diagnostics.getSnapshot()) ?? {})
      // After an unmount during the wait, the cleanup has already run, so a subscription made now
      // would never be ended.
      if (!isGone) stop = WindowBridge.diagnostics.subscribe(setSnapshots)
    }
    void follow()
    return () => {
      isGone = true
      stop()
    }
  }, [])

  return snapshots
}
