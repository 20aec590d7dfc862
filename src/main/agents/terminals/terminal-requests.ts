import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { resolveBinary } from '../programs/find-program'
import type { UserActs } from '../sessions/user-acts'
import type { PtyManager } from './pty-manager'

/** Answers what windows ask of their terminals. */
export function registerTerminalHandlers(endpoint: WindowEndpoint, terminals: PtyManager, userActs: UserActs): void {
  endpoint.on('terminal.spawn', terminals.spawn)
  endpoint.on('terminal.write', (_, tabId, data) => {
    userActs.noteInput(tabId, data)
    terminals.write(tabId, data)
  })
  endpoint.on('terminal.acknowledge', (_, tabId, chars) => terminals.acknowledge(tabId, chars))
  endpoint.on('terminal.resize', (_, tabId, cols, rows) => terminals.resize(tabId, { cols, rows }))
  endpoint.on('terminal.kill', (_, tabId, runId) => void terminals.end(tabId, 'kill', { runId }))
  endpoint.handle('terminal.isActive', (_, tabId) => terminals.has(tabId))
  endpoint.handle('terminal.resolveBinary', (_, name) => resolveBinary(name, process))
  endpoint.handle('terminal.writeMessage', (_, tabId, message) => {
    userActs.noteText(tabId)
    return terminals.writeMessage(tabId, message)
  })
}
