import type { LiveTerminal, TerminalAgentStatus } from '@shared/agent-sessions'
import type { AgentTab } from '@ui/project'
import { createStore, withEntry, withoutEntry } from '@ui/shell'
import {
  clearFailureMark,
  clearMark,
  endTurn,
  getConversation,
  handleReplay,
  markFailedTurn,
  patchConversation,
  resetSessionState,
  setBackgroundTasks,
  useWarmingUpStore,
} from '../conversation'
import { markOfOpenPrompt } from '../conversation/stores/prompt-mark'
import { clearStatus, findSubtab, findTab, isFromPresentRun, patchTab, statusText, useTabs } from '../tabs'
import {
  appendTerminalNote,
  forgetTerminalOutput,
  receiveTerminalOutput,
  replaceTerminalOutput,
} from './terminal-output'

/** "slow-start": most likely Claude Code shows one of its first screens, such as the question of trust. */
type Status = TerminalAgentStatus | 'slow-start'

const SLOW_START_MS = 4000

const useStatuses = createStore<{ statuses: ReadonlyMap<string, Status> }>(() => ({ statuses: new Map() }))
const slowStartTimers = new Map<string, ReturnType<typeof setTimeout>>()

/** The status of Claude Code in the tab's terminal; undefined when none runs. */
export const useTerminalAgentStatus = (tabId: string) => useStatuses(({ statuses }) => statuses.get(tabId))

const statusOf = (tabId: string) => useStatuses.getState().statuses.get(tabId)

export function isTerminalAgentAtWork(tabId: string): boolean {
  const status = statusOf(tabId)
  return status === 'busy' || status === 'waiting'
}

/** Keeps the output of the project's terminals and the status of their agents. */
export function followTerminals(): () => void {
  const { terminal } = WindowBridge
  const stops = [
    terminal.onData(receiveTerminalOutput),
    terminal.onStatus(receiveStatus),
    terminal.onSessionConfirmed((tabId, sessionId, runId) => {
      if (isFromPresentRun({ tabId, runId })) patchTab(tabId, { sessionId })
    }),
    terminal.onExit((id, exitCode, runId) => {
      // Its pane stays open, and would look as if the program still ran.
      if (findSubtab(id)) appendTerminalNote(id, exitCode ? `Ended with exit code ${exitCode}` : 'Ended')
      if (!isFromPresentRun({ tabId: id, runId })) return
      setStatus(id, undefined)
      if (findTab(id)?.session?.pty) resetSessionState(id)
    }),
    useTabs.subscribe(({ tabs }, before) => {
      if (tabs === before.tabs) return
      const listed = new Set(terminalIdsOf(tabs))
      for (const id of terminalIdsOf(before.tabs)) if (!listed.has(id)) forget(id)
      // A click on the row has cleared the mark, but the user has only looked.
      for (const { id, session, notificationState } of tabs) {
        if (session?.pty && !notificationState && statusOf(id) === 'waiting') markWaiting(id)
      }
    }),
  ]
  return () => {
    for (const stop of stops) stop()
    for (const id of terminalIdsOf(useTabs.getState().tabs)) forget(id)
  }
}

/** Restores screens and chats from the answer of `sdk.attach`, as soon as it arrives. */
export function adoptTerminals(terminals: LiveTerminal[]): void {
  for (const { id, output, status, replay } of terminals) {
    replaceTerminalOutput(id, output)
    if (replay) handleReplay(replay)
    if (status) receiveStatus(id, status)
  }
}

function receiveStatus(tabId: string, status: TerminalAgentStatus): void {
  setStatus(tabId, status)
  if (status === 'starting') {
    slowStartTimers.set(tabId, setTimeout(setStatus, SLOW_START_MS, tabId, 'slow-start'))
    useWarmingUpStore.getState().startWarmingUp(tabId)
  }
  const isAtRest = status === 'idle' || status === 'shell'
  if (isAtRest || status === 'busy') clearStatus(tabId, 'session_starting')
  if (status === 'busy') clearFailureMark(tabId)
  if (status === 'busy' || status === 'waiting') patchConversation(tabId, { isTurnRunning: true })
  if (!isAtRest) return
  // Claude Code does not say which commands these are.
  setBackgroundTasks(tabId, status === 'shell' ? [{ task_type: 'local_bash' }] : [])
  // A transcript has no record for the end of a turn.
  endTurn(tabId, 'completed')
  // The status "busy" of the failed turn may have come after its failure.
  if (getConversation(tabId).messages.at(-1)?.isFailure) markFailedTurn(tabId)
}

function setStatus(tabId: string, status: Status | undefined): void {
  clearTimeout(slowStartTimers.get(tabId))
  slowStartTimers.delete(tabId)
  const before = statusOf(tabId)
  useStatuses.setState(({ statuses }) => ({
    statuses: status ? withEntry(statuses, tabId, status) : withoutEntry(statuses, tabId),
  }))
  if (needsAnswer(status)) markWaiting(tabId)
  else if (needsAnswer(before)) {
    clearMark(tabId, 'permission_prompt')
    clearStatus(tabId, 'terminal_waiting')
  }
}

function markWaiting(tabId: string): void {
  // The status line of an open approval or question says more, and a slow start may not need the user at all.
  const isUnexplained = statusOf(tabId) === 'waiting' && !markOfOpenPrompt(tabId)
  const lastStatusUpdate = statusText({ message: 'Waiting for your answer', reason: 'terminal_waiting' })
  patchTab(tabId, { notificationState: 'permission_prompt', ...(isUnexplained && { lastStatusUpdate }) })
}

function forget(id: string): void {
  forgetTerminalOutput(id)
  setStatus(id, undefined)
}

const needsAnswer = (status?: Status) => status === 'waiting' || status === 'slow-start'

const terminalIdsOf = (tabs: AgentTab[]) => tabs.flatMap(({ id, subtabs }) => [id, ...subtabs.map((one) => one.id)])
