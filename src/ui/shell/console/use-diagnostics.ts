import type { DiagnosticsMap } from '@shared/diagnostics'
import { useEffect, useState } from 'react'

/** What each project window last said of itself; undefined until the main process has been asked. */
export function useDiagnostics(): DiagnosticsMap | undefined {
  const [snapshots, setSnapshots] = useState<DiagnosticsMap>()

  useEffect(() => {
    let stop = () => {}
    let isGone = false
    async function follow() {
      let known: DiagnosticsMap | null = null
      try {
        known = await WindowBridge.diagnostics.getSnapshot()
      } finally {
        setSnapshots(known ?? {})
      }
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
