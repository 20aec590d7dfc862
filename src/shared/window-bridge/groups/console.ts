import type { DiagnosticsMap, DiagnosticsSnapshot } from '../../diagnostics'
import type { LogEntry } from '../../log-entry'
import { command, registeredSubscription, request } from '../member'

export const consoleMembers = {
  emitLog: command<[entry: Omit<LogEntry, 'timestamp'>]>(),
  subscribeConsole: registeredSubscription<[entry: LogEntry]>(),
  getConsoleBuffer: request<[], LogEntry[]>(),
  getLogPath: request<[], string>(),

  'diagnostics.pushSnapshot': command<[snapshot: DiagnosticsSnapshot]>(),
  'diagnostics.subscribe': registeredSubscription<[snapshots: DiagnosticsMap]>(),
  'diagnostics.getSnapshot': request<[], DiagnosticsMap | null>(),
}
