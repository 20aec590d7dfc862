import { command, type PageObject, registeredSubscription, request, subscription, syncRequest, value } from './member'

/**
 * Everything a page can ask of the main process and everything it is told. The page's object, the main process's
 * registration and the check that each member has an answer derive from this table.
 */
export const bridgeMembers = {
  'rpc.invoke': request<[typeName: string, methodName: string, requestBytes: Uint8Array], Uint8Array>(),

  shell: value<string>(),
  platform: value<string>(),
  colorScheme: value<string>(),

  selectDirectory: request<[], string | null>(),
  setWindowTitle: command<[title: string]>(),
  onSettingsUpdated: registeredSubscription<[settings: Uint8Array]>(),
  onTabSwitch: subscription<[direction: 'next' | 'prev']>(),
  'startup.getBootSnapshot': syncRequest<{ capabilityLevel: number; primaryRepoId: string | null } | null>(),
}

export type BridgeTable = typeof bridgeMembers
export type BridgeMember = keyof BridgeTable
export type WindowBridge = PageObject<BridgeTable>
