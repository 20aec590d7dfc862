import type { TerminalAgentStatus } from '../../agent-sessions'
import type { FailedTerminalStart, MessageWithImages, PtySpawnRequest, TerminalAgentOptions } from '../../terminals'
import { command, request, subscription } from '../member'

interface Spawn {
  (request: PtySpawnRequest): void
  (tabId: string, cwd: string): void
}

export const terminalMembers = {
  /** Asked before each start of Claude Code in a terminal. */
  'terminal.getAgentOptions': request<[tabId: string, cwd: string, commandPath?: string], TerminalAgentOptions>(),
  'terminal.spawn': command<[request: PtySpawnRequest], Spawn>(),
  'terminal.write': command<[tabId: string, data: string]>(),
  /** Flow control: the page has processed this many characters of `onData`. Without it the program is held up. */
  'terminal.acknowledge': command<[tabId: string, chars: number]>(),
  /** Submits a message to the terminal's Claude Code as soon as it shows its prompt, and answers then. */
  'terminal.writeMessage': request<[tabId: string, message: MessageWithImages]>(),
  'terminal.resize': command<[tabId: string, cols: number, rows: number]>(),
  'terminal.kill': command<[tabId: string, runId?: string]>(),
  'terminal.isActive': request<[tabId: string], boolean>(),
  /** Fails for a program that cannot be found. */
  'terminal.resolveBinary': request<[name: string], string>(),

  'terminal.onData': subscription<[tabId: string, data: string]>(),
  'terminal.onExit':
    subscription<[tabId: string, exitCode: number, runId?: string, failedStart?: FailedTerminalStart]>(),
  'terminal.onResumeFailed': subscription<[tabId: string, runId?: string]>(),
  'terminal.onSessionConfirmed': subscription<[tabId: string, sessionId: string, runId?: string]>(),
  /** Also comes after a turn that was too short to be seen as "busy". */
  'terminal.onStatus': subscription<[tabId: string, status: TerminalAgentStatus]>(),
  'terminal.onShellInfo': subscription<[tabId: string, cwd: string, branch: string]>(),
}
