import type { UpdateState } from '../../updates'
import type { Subscribe } from '../member'
import { command, derived, registeredSubscription, request, subscription, value } from '../member'

export const applicationMembers = {
  /** A structured call: request and response are Protocol Buffers messages. */
  'rpc.invoke': request<[typeName: string, methodName: string, requestBytes: Uint8Array], Uint8Array>(),

  /** The page cannot reach the main process, or can again. */
  onConnectionChange: derived<Subscribe<[isOpen: boolean]>>(),

  /** The user's default shell program. */
  shell: value<string>(),
  platform: value<string>(),
  /** "auto", "light" or "dark". */
  colorScheme: value<string>(),

  /** A serialized `Settings` message. */
  onSettingsUpdated: registeredSubscription<[settings: Uint8Array]>(),
  /** A serialized `ListIdeConfigurationsResponse` message. */
  onIdeConfigsUpdated: registeredSubscription<[configurations: Uint8Array]>(),
  /** The level may have changed; ask for it again. */
  onCapabilityLevelChanged: registeredSubscription(),
  /** A sign-in has returned from the browser: with a `code`, or with the `error` that says why it was refused. */
  onOAuthCallback: subscription<[callback: { provider: string; code: string; state: string; error?: string }]>(),

  openExternal: request<[url: string]>(),
  renderMermaidMarkup: request<
    [markup: string],
    { data: string; mimeType: 'image/png'; width: number; height: number }
  >(),
  checkMcpBridge: request<[], { ready: boolean; socketPath: string }>(),
  getMcpSocketPath: request<[], string>(),

  'net.findAvailablePort': request<[startPort: number], number>(),
  /** Whether an HTTP server answers at that port on this machine. */
  'net.probePort': request<[port: number], boolean>(),
  'gate.continue': command(),

  'updates.getState': request<[], UpdateState>(),
  'updates.onStateChanged': subscription<[state: UpdateState]>(),
  'updates.showRestartDialog': command(),
}
