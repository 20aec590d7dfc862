export { type StopSessionConfig, useSessionDialogs } from './session-dialogs-store'
export { closeStopSession, handleResetOrphan, handleStopSession, handleStopSessionConfirm } from './stop-session'
export {
  handleAdminCommandWrapped,
  handleCloseWindowCancel,
  handleCloseWindowConfirm,
  handleCredentialCancel,
  handleEndSessionConfirm,
  handleOpenScmSettings,
  handleOpenTrackerSettings,
} from './window-actions'
