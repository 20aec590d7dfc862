import { Banner } from '@ui/shell'
import { type ReactNode, useEffect, useState } from 'react'

const PATIENCE_MS = 3000
const INTERVAL_MS = 5000

/** Says what the project waits for while its folder does not answer, as when a network disk has gone away. */
export function SilentFolderBanner({ directoryPath, actions }: { directoryPath: string; actions?: ReactNode }) {
  const [isSilent, setIsSilent] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    let isCurrent = true
    async function ask() {
      timer = setTimeout(() => setIsSilent(true), PATIENCE_MS)
      // Answered only when the folder's disk answers.
      await WindowBridge.fileExists(directoryPath).catch(() => {})
      if (!isCurrent) return
      clearTimeout(timer)
      setIsSilent(false)
      timer = setTimeout(ask, INTERVAL_MS)
    }
    void ask()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [directoryPath])

  if (!isSilent) return null
  return (
    <Banner flush tone="warning" title={`Waiting for ${directoryPath}`} actions={actions}>
      The project's folder does not answer. If it is on a network drive, check the connection. The project goes on by
      itself as soon as the folder is back.
    </Banner>
  )
}
