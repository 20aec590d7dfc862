export { DirtyWorktreeModal } from './dirty-worktree-modal'
export { SaveTemplateChangesModal } from './save-template-changes-modal'
export { useSessionDialogs } from './session-dialogs-store'
export { handleResetOrphan, handleStopSession } from './stop-session'
export { StopSessionModal } from './stop-session-modal'
export { useLastValue } from './use-last-value'
export {
  handleAdminCommandWrapped,
  handleCloseWindowCancel,
  handleCloseWindowConfirm,
  handleCredentialCancel,
  handleEndSessionConfirm,
  handleOpenScmSettings,
  handleOpenTrackerSettings,
} from './window-actions'
