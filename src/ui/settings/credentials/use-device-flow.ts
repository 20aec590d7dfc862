import { useRef, useState } from 'react'

/** A service's answer that starts a sign-in on its own page. */
export interface DeviceFlowInfo {
  /** The user types it on the service's page. */
  userCode: string
  verificationUri: string
  deviceCode: string
  /** Seconds between two polls. */
  interval: number
}

export interface DeviceFlow {
  start(): Promise<DeviceFlowInfo>
  /** Lasts until the user has confirmed, or `signal` tells that nobody waits any more. */
  poll(info: DeviceFlowInfo, signal: AbortSignal): Promise<{ success: boolean; message: string }>
}

type DeviceFlowRun = { kind: 'idle'; error?: string } | { kind: 'starting' } | { kind: 'waiting'; info: DeviceFlowInfo }

/** Runs one sign-in at a time; whatever a cancelled one still answers is dropped. */
export function useDeviceFlow(flow: DeviceFlow) {
  const [run, setRun] = useState<DeviceFlowRun>({ kind: 'idle' })
  const latest = useRef<AbortController>(undefined)

  async function start() {
    const controller = new AbortController()
    latest.current = controller
    const { signal } = controller
    const show = (next: DeviceFlowRun) => !signal.aborted && setRun(next)
    show({ kind: 'starting' })
    try {
      const info = await flow.start()
      if (signal.aborted) return
      show({ kind: 'waiting', info })
      copyCode(info)
      const { success, message } = await flow.poll(info, signal)
      show(success ? { kind: 'idle' } : { kind: 'idle', error: message })
    } catch (error) {
      show({ kind: 'idle', error: (error instanceof Error && error.message) || 'OAuth flow failed' })
    }
  }

  function cancel() {
    latest.current?.abort()
    setRun({ kind: 'idle' })
  }

  return { run, start, cancel }
}

/** The code stands on the page too. */
function copyCode({ userCode }: DeviceFlowInfo) {
  navigator.clipboard.writeText(userCode).catch(() => {})
}
