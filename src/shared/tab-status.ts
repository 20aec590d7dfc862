/** An agent's latest status line. The tab's record stores it as JSON. */
export interface TabStatus {
  message: string
  branch?: string
  cwd?: string
  updatedAt?: string
  hide_from_activity?: boolean
  /** Set only for the lines that the window also clears by itself. They are never stored. */
  reason?: StatusReason
}

export type StatusReason = 'session_starting' | 'terminal_waiting' | 'turn_failed' | 'turn_ended'

export function parseStatusUpdate(text: string | undefined): TabStatus | undefined {
  if (!text) return undefined
  try {
    const status = JSON.parse(text)
    return typeof status?.message === 'string' ? status : undefined
  } catch {
    return undefined
  }
}
