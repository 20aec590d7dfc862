import type { UpdateState } from '@shared/updates'
import { useEffect, useState } from 'react'

/** Whether an update of the application is downloaded and waits for a restart. */
export function useUpdateReady(): boolean {
  const [isReady, setIsReady] = useState(false)
  useEffect(() => {
    const apply = ({ downloaded }: UpdateState) => setIsReady(downloaded)
    // A build without an updater refuses the request.
    WindowBridge.updates.getState().then(apply, () => {})
    return WindowBridge.updates.onStateChanged(apply)
  }, [])
  return isReady
}
