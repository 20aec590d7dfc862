export { activateTab } from './activate-tab'
export { launchParamsOf, storeLaunchParams } from './launch-params'
export { log } from './log'
export { followNavigation, handleTabClick, showTab } from './navigation'
export {
  handleCancelRename,
  handleSaveRename,
  handleSaveSubtabRename,
  handleStartRename,
  handleStartSubtabRename,
  setRenameValue,
} from './rename'
export { type MoveStep, moveSubtab, moveTab } from './reorder'
export { spawnPtySession } from './spawn-pty-session'
export { clearStatus, clearStoredStatus, statusText } from './status-line'
export {
  endSubtabSession,
  handleCancelDeleteSubtab,
  handleConfirmDeleteSubtab,
  handleCreateSubtab,
  handleRequestDeleteSubtab,
  handleSubtabClick,
  handleSubtabExit,
  patchSubtab,
  setSubtabSession,
} from './subtabs'
export { useTabDialogs } from './tab-dialogs-store'
export { deleteTab, dropTab, loadTabs, recordWriterIfDirty, refreshTabs } from './tab-list'
export {
  clearDispatchAndSession,
  readTabRecord,
  storeTab,
  tabCalls,
  updateTab,
  updateTabSessionId,
} from './tab-records'
export {
  appendTab,
  findSubtab,
  findTab,
  isFromPresentRun,
  isGitEligibleTab,
  isLaunching,
  isPersistentTab,
  isPreparing,
  patchTab,
  selectActiveTab,
  selectTab,
  setLaunching,
  setResumeTried,
  type TabsState,
  useTabs,
  workingDirectoryOf,
} from './tabs-store'
export {
  clearActiveSubtab,
  clearActiveTab,
  discardAndLeaveEditor,
  keepEditing,
  type NamedView,
  noteNewTaskUse,
  requestNewAgent,
  selectIssue,
  setActiveView,
  useViewStore,
} from './view-store'
export { followWatchedWorktrees } from './watched-worktrees'
