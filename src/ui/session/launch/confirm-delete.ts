import type { AgentTab } from '@ui/project'
import { tellFailure } from '@ui/shell'
import { clearDispatchAndSession, findTab, refreshTabs, useTabDialogs } from '../tabs'
import { closeTab } from './end-session'

const COPIED_SHOWN_MS = 2000

export function handleRequestDelete(deletingTab: AgentTab): void {
  useTabDialogs.setState({ deletingTab, copied: false })
}

export function handleCancelDelete(): void {
  useTabDialogs.setState({ deletingTab: null, copied: false })
}

export async function handleConfirmDelete(): Promise<void> {
  const tab = findTab(useTabDialogs.getState().deletingTab?.id ?? '')
  handleCancelDelete()
  if (!tab) return
  try {
    await closeTab(tab)
  } catch (error) {
    tellFailure(`${tab.name} could not be deleted`)(error)
    // The tab comes back, but its session has been ended.
    if (tab.role !== 'admin') await clearDispatchAndSession(tab.id)
    await refreshTabs().catch(() => {})
  }
}

export async function handleCopyCommand(): Promise<void> {
  const path = useTabDialogs.getState().deletingTab?.worktreePath
  if (!path) return
  await navigator.clipboard.writeText(worktreeRemoveCommand(path))
  useTabDialogs.setState({ copied: true })
  setTimeout(() => useTabDialogs.setState({ copied: false }), COPIED_SHOWN_MS)
}

/** The command for the user's shell that removes a worktree. */
export function worktreeRemoveCommand(path: string): string {
  const quoted = WindowBridge.platform === 'win32' ? `"${path}"` : `'${path.replaceAll("'", "'\\''")}'`
  return `git worktree remove ${/^[\w./:@+-]+$/.test(path) ? path : quoted}`
}
