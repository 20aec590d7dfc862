import type { AgentTab } from '@ui/project'
import { dismissCompletedTab } from '@ui/session/launch'
import { createStore } from '@ui/shell'
import { hasLiveSession } from '../tasks/card-texts'

interface CloseQuestions {
  /** The tab whose live session the user is asked to end. */
  endingTabId: string | null
  /** The idle worker or reviewer whose removal the user is asked to confirm. */
  removingTabId: string | null
}

export const useCloseQuestions = createStore<CloseQuestions>(() => ({ endingTabId: null, removingTabId: null }))

/** Removes the tab, and asks first when its session is live. */
export function closeTab(tab: AgentTab): void {
  if (hasLiveSession(tab)) useCloseQuestions.setState({ endingTabId: tab.id })
  else dismissCompletedTab(tab.id)
}
