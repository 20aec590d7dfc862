import type { RepositoryWindowSubtab } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { AgentTab } from '@ui/project'
import { createStore } from '@ui/shell'

/** The state of the dialogs that rename and delete tabs and sub-tabs. Each is open while its field is set. */
interface TabDialogsState {
  editingTabId: string | null
  editingSubtabId: string | null
  renameValue: string
  renameError: string
  deletingTab: AgentTab | null
  /** The command that removes the worktree of `deletingTab` was just copied. */
  copied: boolean
  deletingSubtab: RepositoryWindowSubtab | null
  /** The flex tab that waits for the user to choose its command. */
  pendingCommandTabId: string | null
}

export const useTabDialogs = createStore<TabDialogsState>(() => ({
  editingTabId: null,
  editingSubtabId: null,
  renameValue: '',
  renameError: '',
  deletingTab: null,
  copied: false,
  deletingSubtab: null,
  pendingCommandTabId: null,
}))
