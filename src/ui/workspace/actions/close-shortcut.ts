import type { AgentTab } from '@ui/project'
import { handleStopSession, useSessionDialogs } from '@ui/session/dialogs'
import { handleRequestDeleteSubtab, isPersistentTab, type TabsState, useTabs } from '@ui/session/tabs'
import { hasLiveSession } from '../tasks/card-texts'
import { closeTab } from './close-tabs'

type CloseAction =
  | { kind: 'close-subtab'; subtab: AgentTab['subtabs'][number] }
  | { kind: 'stop-work' | 'dismiss'; tab: AgentTab }
  | { kind: 'list-sessions'; names: string[] }
  | { kind: 'end-session' | 'close-window' | 'nothing' }

type OpenTabs = Pick<TabsState, 'tabs' | 'activeTabId' | 'activeSubtabId' | 'subtabSessions'>

/** Answers Ctrl+W (Cmd+W on macOS). */
export function followCloseShortcut(): () => void {
  return WindowBridge.onTabClose(() => run(decideClose(useTabs.getState())))
}

/** The shortcut closes the innermost open thing, and never ends a session without asking. */
export function decideClose({ tabs, activeTabId, activeSubtabId, subtabSessions }: OpenTabs): CloseAction {
  const subtabs = tabs.flatMap((tab) => tab.subtabs)
  const isRunning = ({ id }: { id: string }) => subtabSessions.has(id)

  const activeSubtab = subtabs.find(({ id }) => id === activeSubtabId)
  if (activeSubtab) return { kind: 'close-subtab', subtab: activeSubtab }
  if (activeSubtabId && subtabSessions.has(activeSubtabId)) return { kind: 'end-session' }

  const tab = tabs.find(({ id }) => id === activeTabId)
  if (tab?.session && isPersistentTab(tab) && tab.dispatchedIssueNumber) return { kind: 'stop-work', tab }
  if (tab && hasLiveSession(tab)) return { kind: 'end-session' }
  if (tab?.role === 'admin') return { kind: 'dismiss', tab }
  const terminal = tab?.subtabs.find(isRunning)
  if (terminal) return { kind: 'close-subtab', subtab: terminal }

  const names = tabs.filter(hasLiveSession).map(({ name }) => name)
  if (names.length > 0) return { kind: 'list-sessions', names }
  return { kind: subtabs.some(isRunning) ? 'nothing' : 'close-window' }
}

function run(action: CloseAction): unknown {
  switch (action.kind) {
    case 'close-subtab':
      return handleRequestDeleteSubtab(action.subtab, { confirm: true })
    case 'stop-work':
      return handleStopSession(action.tab)
    case 'dismiss':
      return closeTab(action.tab)
    case 'list-sessions':
      return useSessionDialogs.setState({ closeWindowSessionNames: action.names })
    case 'end-session':
      return useSessionDialogs.setState({ endSessionConfirmOpen: true })
    case 'close-window':
      return WindowBridge.windowControls.close()
  }
}
