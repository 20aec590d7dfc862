export { readDefaultBranch, resolveTrackerDefaults, resolveWorkflowConfig } from '../records/load-workflow'
export { readMcpTemplate } from './agent-files'
export { assertPromptExists } from './command-prompt'
export { registerIvraDirectoryService } from './ivra-directory-service'
export {
  allowLocally,
  hasTrackedLocalSettings,
  LOCAL_SETTINGS,
  mayAllowForAll,
  narrowFormerRules,
} from './local-permissions'
export { ignoreScratchFolder, isLinkedWorktree, syncIvraDirectory, syncWorktree } from './sync-directory'
export { createTemplateHostOpener } from './template-host'
export { watchWorkflow } from './watch-workflow'
export { registerWorkflowRequests } from './workflow-requests'
