import type { CheckOutcome, ContainerStatusEvent, SandboxStatusEvent } from '../../sandboxes'
import { command, request, subscription } from '../member'

export const isolationMembers = {
  'container.stop': command<[workspaceFolder: string]>(),
  'container.restart': command<[workspaceFolder: string]>(),
  'container.onStatusChanged': subscription<[status: ContainerStatusEvent]>(),

  'sandbox.stop': command<[sandboxName: string]>(),
  'sandbox.restart': command<[sandboxName: string]>(),
  'sandbox.checkHealth': request<[sandboxName: string], { healthy: boolean; error?: string }>(),
  'sandbox.getStatus': request<[sandboxName: string], Omit<SandboxStatusEvent, 'sandboxName'> | null>(),
  'sandbox.validateName': request<[sandboxName: string], CheckOutcome>(),
  'sandbox.validateDataDir': request<[path: string], CheckOutcome>(),
  'sandbox.onStatusChanged': subscription<[status: SandboxStatusEvent]>(),
}
