import { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { PtySpawnRequest } from '@shared/terminals'
import type { TabSession } from '@ui/project'
import { patchTab, spawnPtySession } from '../tabs'

/** Claude Code knows a tool of an MCP server only by its full name. */
const PERMISSION_TOOL = 'mcp__havrindel__havrindel_permission'
/** Claude Code takes a carriage return that arrives together with the text for a part of it. */
const SUBMIT_DELAY_MS = 200

interface TerminalStart extends Pick<TabSession, 'preflight' | 'initialMessage' | 'resumeSessionId'> {
  tabId: string
  cwd: string
  /** Claude Code runs without a shell, and the tab shows a chat instead of the terminal. */
  headless?: boolean
}

export const isTerminalShell = (shellType: ShellType) =>
  shellType === ShellType.CLAUDE || shellType === ShellType.CLAUDE_HEADLESS_PTY

/** Starts Claude Code in the tab's terminal. Unless headless, the terminal pane types the command from `session`. */
export async function startTerminalAgent(start: TerminalStart, signal: AbortSignal): Promise<void> {
  const { tabId, cwd, headless, ...session } = start
  const socketPath = await WindowBridge.getMcpSocketPath().catch(() => '')
  signal.throwIfAborted()
  if (headless && session.initialMessage) typeOnceConfirmed(tabId, session.initialMessage)
  await spawnPtySession({
    tabId,
    cwd,
    runtime: 'claude',
    ...(socketPath && { env: { TAB_ID: tabId, HAVRINDEL_SOCKET: socketPath } }),
    ...(session.resumeSessionId && { resumeSessionId: session.resumeSessionId }),
    ...(headless && headlessFields(start)),
  })
  if (signal.aborted) return WindowBridge.terminal.kill(tabId)
  patchTab(tabId, {
    session: { pty: true, ...session },
    isCompleted: false,
    shellType: headless ? ShellType.CLAUDE_HEADLESS_PTY : ShellType.CLAUDE,
    workingDir: cwd,
  })
}

function headlessFields({ resumeSessionId, preflight }: TerminalStart): Partial<PtySpawnRequest> {
  const args = [
    ...(resumeSessionId ? ['--resume', resumeSessionId] : []),
    ...['--permission-prompt-tool', PERMISSION_TOOL],
    ...(preflight ? ['--append-system-prompt', preflight] : []),
  ]
  return { directExec: true, shell: 'claude', args, shellType: 'CLAUDE_HEADLESS_PTY' }
}

function typeOnceConfirmed(tabId: string, message: string): void {
  const stop = () => {
    stopConfirmed()
    stopExit()
  }
  const stopExit = WindowBridge.terminal.onExit((id) => id === tabId && stop())
  const stopConfirmed = WindowBridge.terminal.onSessionConfirmed((id) => {
    if (id !== tabId) return
    stop()
    WindowBridge.terminal.write(tabId, message)
    setTimeout(() => WindowBridge.terminal.write(tabId, '\r'), SUBMIT_DELAY_MS)
  })
}
