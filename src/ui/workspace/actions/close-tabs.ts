import type { AgentTab } from '@ui/project'
import { handleConfirmDelete, handleRequestDelete } from '@ui/session/launch'
import { createStore } from '@ui/shell'
import { hasLiveSession } from '../tasks/card-texts'

interface CloseQuestions {
  /** The tab whose live session the user is asked to end. */
  endingTabId: string | null
  /** The idle worker or reviewer whose removal the user is asked to confirm. */
  removingTabId: string | null
}

export const useCloseQuestions = createStore<CloseQuestions>(() => ({ endingTabId: null, removingTabId: null }))

/** Removes the tab, and asks first when its session is live. A tab that cannot be removed comes back, with the reason. */
export function closeTab(tab: AgentTab): void {
  if (hasLiveSession(tab)) useCloseQuestions.setState({ endingTabId: tab.id })
  else {
    handleRequestDelete(tab)
    void handleConfirmDelete()
  }
}

/** A worktree with uncommitted changes stays on disk, so for such an agent the question says that, and how to clean up. */
export async function askToRemoveAgent(tab: AgentTab): Promise<void> {
  useCloseQuestions.setState({ removingTabId: tab.id })
  // The check takes a while in a large worktree, so the first question does not wait for it.
  const worktree = await WindowBridge.git.checkWorktree(tab.worktreePath).catch(() => undefined)
  if (!worktree?.isDirty || useCloseQuestions.getState().removingTabId !== tab.id) return
  useCloseQuestions.setState({ removingTabId: null })
  handleRequestDelete(tab)
}
