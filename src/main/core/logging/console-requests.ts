/*
 * Connects the log buffer and the windows' diagnostics to the window endpoint. An entry from a
 * window goes into the buffer, whose listener broadcasts it in shortened form. Snapshots are kept
 * by repositoryWindowId, and each change sends the whole collection to the subscribers.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DiagnosticsSnapshot } from '@shared/diagnostics'
import type { LogBuffer } from './log-buffer'

interface ConsoleRequestNeeds {
  endpoint: WindowEndpoint
  logBuffer: LogBuffer
  dataDir: string
  socketPath(): string
}

/** Feeds the console window: log entries, and what each project window says of its own state. */
export function registerConsoleRequests({ endpoint, logBuffer, dataDir, socketPath }: ConsoleRequestNeeds): void {
  // The timestamp stands after the spread, so it replaces any that the window sent.
  endpoint.on('emitLog', (_window, entry) => logBuffer.append({ ...entry, timestamp: new Date().toISOString() }))
  endpoint.handle('getConsoleBuffer', () => [...logBuffer.getEntries()])
  logBuffer.addListener((_entry, shortened) => endpoint.broadcast('subscribeConsole', shortened))

  endpoint.handle('getLogPath', () => join(dataDir, 'logs'))
  endpoint.handle('getMcpSocketPath', () => socketPath())
  // Ready means only that the socket's path exists; no connection is tried.
  endpoint.handle('checkMcpBridge', () => ({ ready: existsSync(socketPath()), socketPath: socketPath() }))

  const snapshots = new Map<string, DiagnosticsSnapshot>()
  // Windows push again and again; this set makes each of them get just one closed listener.
  const pushing = new Set<number>()
  const all = () => Object.fromEntries(snapshots)
  endpoint.on('diagnostics.pushSnapshot', (window, snapshot) => {
    const { repositoryWindowId } = snapshot
    // Without this id there is no key to store the snapshot under.
    if (!repositoryWindowId) return
    snapshots.set(repositoryWindowId, snapshot)
    if (!pushing.has(window.id)) {
      pushing.add(window.id)
      window.on('closed', () => {
        pushing.delete(window.id)
        snapshots.delete(repositoryWindowId)
        endpoint.broadcast('diagnostics.subscribe', all())
      })
    }
    endpoint.broadcast('diagnostics.subscribe', all())
  })
  endpoint.onSubscribed('diagnostics.subscribe', (window) => {
    // A new subscriber gets the present state at once instead of waiting for the next push.
    if (snapshots.size > 0) endpoint.push(window, 'diagnostics.subscribe', all())
  })
  endpoint.handle('diagnostics.getSnapshot', () => (snapshots.size > 0 ? all() : null))
}
