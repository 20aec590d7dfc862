// Effects of an agent's tool calls outside its chat: on artifacts, the status line and the changes view.
import { isArtifactTool, isFileEditTool, isPatchTool } from '@shared/tool-names'
import { baseName, relativeToWorktree } from '@shared/worktree-paths'
import { extractPatchEdit, useGitStatusStore } from '@ui/project'
import { findTab } from '../../tabs'
import type { ChatToolCall } from '../chat-message'
import { putArtifact } from '../stores/artifact-store'
import { useTabViewStore } from '../stores/tab-view-store'

export function storeArtifacts(tabId: string, calls: ChatToolCall[]): void {
  for (const { id, name, input } of calls) if (id && isArtifactTool(name)) putArtifact(tabId, id, input)
}

/** The file of the last editing call. */
export function editedFileOf(calls: ChatToolCall[]): string | undefined {
  const edit = calls.findLast(({ id, name }) => id && isFileEditTool(name))
  const path = edit && (isPatchTool(edit.name) ? extractPatchEdit(edit.input)?.filePath : edit.input.file_path)
  return typeof path === 'string' && path ? path : undefined
}

export function announceEdit(tabId: string, path: string): void {
  for (const verb of ['Editing', 'Edited']) {
    WindowBridge.updateTabStatus(tabId, `${verb} ${baseName(path)}`, { hideFromActivity: true })
  }
}

export function showEditedFile(tabId: string, path: string): void {
  const worktreePath = findTab(tabId)?.worktreePath
  if (!worktreePath) return
  const { tabs, setSelectedChangesFile, setUserView } = useTabViewStore.getState()
  setSelectedChangesFile(tabId, relativeToWorktree(path, worktreePath))
  if (!tabs.get(tabId)?.userView) setUserView(tabId, 'changes')
  refreshGitStatus(tabId)
}

export function refreshGitStatus(tabId: string): void {
  const worktreePath = findTab(tabId)?.worktreePath
  if (!worktreePath) return
  const { requestRefresh } = useGitStatusStore.getState()
  // The worktree may be gone by now; its status watcher reports that.
  requestRefresh(worktreePath).catch(() => {})
}
