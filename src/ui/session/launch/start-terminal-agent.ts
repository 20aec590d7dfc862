import type { ContentBlock } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { extractModelId, resolveRuntime } from '@shared/models'
import { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { FailedTerminalStart } from '@shared/terminals'
import { appendMessage, createFailureMessage, endTurn, markFailedTurn, useWarmingUpStore } from '../conversation'
import { findTab, launchParamsOf, log, patchTab, setResumeTried, spawnPtySession, updateTabSessionId } from '../tabs'
import { replaceTerminalOutput, startLineOf } from '../terminals'
import { recordFailedStart } from './failed-start'

interface TerminalStart {
  tabId: string
  cwd: string
  /** Claude Code runs without a shell, and the tab shows a chat instead of the terminal. */
  headless?: boolean
  /** A model preference as JSON text. */
  model?: string
  effort?: string
  /** Added to the system prompt. */
  preflight?: string
  /** Submitted as soon as Claude Code shows its prompt. */
  initialContent?: string | ContentBlock[]
  resumeSessionId?: string
}

export const isTerminalShell = (shellType: ShellType) =>
  shellType === ShellType.CLAUDE || shellType === ShellType.CLAUDE_HEADLESS_PTY

/** Starts Claude Code in the tab's terminal: directly when headless, otherwise by a line typed into the user's shell. */
export async function startTerminalAgent(start: TerminalStart, signal: AbortSignal): Promise<void> {
  try {
    await openTerminal(start, signal)
  } catch (error) {
    signal.throwIfAborted()
    failTerminalStart(start.tabId, { reason: errorMessageOf(error), isResume: Boolean(start.resumeSessionId) })
  }
}

/** Says in the tab's chat why its agent has not begun. The task stays with the tab, which offers to try again. */
export function failTerminalStart(tabId: string, { reason, isResume }: FailedTerminalStart): void {
  log('error', 'session/launch', `Terminal agent failed: tab=${findTab(tabId)?.name} (${tabId})`, { error: reason })
  patchTab(tabId, { session: undefined })
  endTurn(tabId, 'stopped')
  appendMessage(tabId, createFailureMessage('error', `Failed to start session: ${reason}`))
  markFailedTurn(tabId)
  if (isResume) setResumeTried(tabId, false)
  else {
    recordFailedStart(tabId, reason)
    // Its conversation holds nothing that could be resumed.
    patchTab(tabId, { sessionId: undefined })
    updateTabSessionId(tabId).catch(() => {})
  }
}

async function openTerminal(start: TerminalStart, signal: AbortSignal): Promise<void> {
  const { tabId, cwd, headless, initialContent, resumeSessionId } = start
  const { platform } = WindowBridge
  const model = resolveRuntime(start.model) === 'claude' ? extractModelId(start.model) : undefined
  const socketPath = await WindowBridge.getMcpSocketPath().catch(() => '')
  const tab = findTab(tabId)
  const commandPath = tab && !resumeSessionId ? launchParamsOf(tab).commandPath : undefined
  const options = await WindowBridge.terminal.getAgentOptions(tabId, cwd, commandPath)
  signal.throwIfAborted()
  const preflight = [start.preflight, options.instructions].filter(Boolean).join('\n\n')
  const optionFiles = { ...options.files, ...(preflight && { 'append-system-prompt-file': preflight }) }
  const args = [
    ...(resumeSessionId ? ['--resume', resumeSessionId] : []),
    ...(model ? ['--model', model] : []),
    ...(start.effort ? ['--effort', start.effort] : []),
    ...options.args,
  ]
  const runId = findTab(tabId)?.runId
  replaceTerminalOutput(tabId, '')
  await spawnPtySession({
    tabId,
    runId,
    cwd,
    runtime: 'claude',
    optionFiles,
    // cmd.exe knows neither single quotes nor ";".
    ...(platform === 'win32' && { shell: 'powershell.exe' }),
    ...(socketPath && { env: { TAB_ID: tabId, HAVRINDEL_SOCKET: socketPath } }),
    ...(resumeSessionId && { resumeSessionId }),
    ...(headless
      ? { directExec: true, shell: 'claude', args, shellType: 'CLAUDE_HEADLESS_PTY' }
      : { startLine: startLineOf(args, optionFiles, options.platform) }),
  })
  if (signal.aborted) return WindowBridge.terminal.kill(tabId, runId)

  useWarmingUpStore.getState().startWarmingUp(tabId)
  const shellType = headless ? ShellType.CLAUDE_HEADLESS_PTY : ShellType.CLAUDE
  // The tab may still have those of an earlier agent.
  const started = { spawnRuntime: 'claude', spawnModel: undefined }
  patchTab(tabId, { ...started, session: { pty: true }, isCompleted: false, shellType, workingDir: cwd })
  if (initialContent?.length) WindowBridge.sdk.send(tabId, initialContent, runId)
}
