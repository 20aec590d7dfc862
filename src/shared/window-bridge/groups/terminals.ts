import type { MessageWithImages, PtySpawnRequest } from '../../terminals'
import { command, request, subscription } from '../member'

interface Spawn {
  (request: PtySpawnRequest): void
  (tabId: string, cwd: string): void
}

export const terminalMembers = {
  'terminal.spawn': command<[request: PtySpawnRequest], Spawn>(),
  'terminal.write': command<[tabId: string, data: string]>(),
  'terminal.writeMessage': request<[tabId: string, message: MessageWithImages]>(),
  'terminal.resize': command<[tabId: string, cols: number, rows: number]>(),
  'terminal.kill': command<[tabId: string]>(),
  'terminal.isActive': request<[tabId: string], boolean>(),
  /** Fails for a program that cannot be found. */
  'terminal.resolveBinary': request<[name: string], string>(),

  'terminal.onData': subscription<[tabId: string, data: string]>(),
  'terminal.onExit': subscription<[tabId: string, exitCode: number]>(),
  'terminal.onResumeFailed': subscription<[tabId: string]>(),
  'terminal.onSessionConfirmed': subscription<[tabId: string, sessionId: string]>(),
  'terminal.onShellInfo': subscription<[tabId: string, cwd: string, branch: string]>(),
}
