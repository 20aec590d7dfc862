export type SandboxStatus = 'starting' | 'running' | 'stopping' | 'stopped' | 'degraded'

export interface SandboxStatusEvent {
  sandboxName: string
  status: SandboxStatus
  lastError?: string
  holderPid?: number
  restPort?: number
}

export interface ContainerStatusEvent {
  workspaceFolder: string
  status: 'starting' | 'running' | 'stopping' | 'stopped'
  containerId?: string
}

export interface CheckOutcome {
  passed: boolean
  message: string
}
