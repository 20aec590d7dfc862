import type { AttachedProject } from '@shared/agent-sessions'
import { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { AgentTab, TabSession } from '@ui/project'
import { adoptConversations, completeSession } from '../conversation'
import { finishHandOver, handleTerminalExit } from '../events'
import { fieldsOfSession } from '../launch'
import { findSubtab, findTab, isLaunching, patchTab, refreshTabs, setSubtabSession, useTabs } from '../tabs'
import { adoptTerminals } from '../terminals'
import { followStart } from './follow-start'

/**
 * Asks the main process what runs, after the page has loaded or reconnected. A live tab is adopted; a tab that the page
 * held as live and that no longer runs has completed.
 */
export async function attach(): Promise<void> {
  const { projectId, tabs, subtabSessions } = useTabs.getState()
  const running = await WindowBridge.sdk.attach(projectId)
  if (useTabs.getState().projectId !== projectId) return

  adoptConversations(running)
  adoptTerminals(running.terminals)
  for (const session of running.sessions) adopt(session.tabId, { sdk: true }, fieldsOfSession(session))
  for (const run of running.starting) void followStart(run)
  for (const { id, runId, isHeadless, sessionId } of running.terminals) {
    const shellType = isHeadless ? ShellType.CLAUDE_HEADLESS_PTY : ShellType.CLAUDE
    if (findSubtab(id)) setSubtabSession(id, true)
    else adopt(id, { pty: true }, { runId, shellType, ...(sessionId && { sessionId }) })
  }
  // Sessions that started during the request are not in these lists, and may not be in the answer.
  for (const tab of tabs) completeIfEnded(tab, running)
  for (const id of subtabSessions.keys()) if (!hasTerminal(running, id)) handleTerminalExit(id)
  for (const { id } of useTabs.getState().tabs) void finishHandOver(id)
}

/** Catches up with what the main process pushed while the connection was broken. */
export async function reattach(): Promise<void> {
  await refreshTabs()
  await attach()
}

function adopt(tabId: string, session: TabSession, fields: Partial<AgentTab> = {}): void {
  if (!findTab(tabId)?.session && !isLaunching(tabId)) patchTab(tabId, { ...fields, session, isCompleted: false })
}

function completeIfEnded({ id, session }: AgentTab, running: AttachedProject): void {
  const tab = findTab(id)
  if (!session || tab?.session !== session || tab.isCompleted) return
  const isRunning = [...running.sessions, ...running.starting].some(({ tabId }) => tabId === id)
  if (session.sdk && !isRunning) completeSession(id)
  else if (session.pty && !hasTerminal(running, id)) handleTerminalExit(id)
}

const hasTerminal = ({ terminals }: AttachedProject, id: string) => terminals.some((terminal) => terminal.id === id)
