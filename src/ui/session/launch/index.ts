export { handleAdminCommand } from './admin-command'
export { adoptStart, fieldsOfSession } from './adopt-start'
export { isCommandAvailable } from './commands'
export {
  handleCancelDelete,
  handleConfirmDelete,
  handleCopyCommand,
  handleRequestDelete,
  worktreeRemoveCommand,
} from './confirm-delete'
export {
  branchWithoutPr,
  dismissCompletedTab,
  dismissUnlessInUse,
  endSession,
  hasOwnOpenPr,
  interruptSession,
  refreshCommits,
} from './end-session'
export { hasFailedToStart } from './failed-start'
export { launchEphemeralCommand } from './launch-command'
export { handleCancelFlexPicker, handleSelectFlexCommand, launchSession, NO_SESSION_RESULTS } from './launch-session'
export { type DirtyWorktreeQuestion, resolveDirtyWorktree, useDirtyWorktreeQueue } from './prepare-worktree'
export {
  adoptPullRequest,
  finishMerge,
  hydratePrAssociation,
  isMergeTold,
  prRequestOf,
  refreshPullRequest,
  refreshQuietly,
  setPrViewShown,
  updatePrDetails,
} from './pull-request'
export { relaunch, relaunchCommands } from './relaunch'
export { runLaunch } from './run-launch'
export { runStrategy } from './run-strategy'
export { IssueWithdrawn } from './start-postponed'
export { startSdkAgent } from './start-sdk-agent'
export { failTerminalStart, startTerminalAgent } from './start-terminal-agent'
