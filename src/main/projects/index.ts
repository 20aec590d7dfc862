export { registerCapabilityService } from './capability/capability-service'
export { registerCapabilityReset } from './capability/reset-capability'
export { registerProvisioningService } from './demo/provisioning-service'
export { mendIndex } from './git/mend-index'
export { findAddedOwnFiles } from './git/own-files'
export { listUncommittedWork, stageWork } from './git/unsaved-work'
export { listWorktreesWithStatus } from './git/worktrees'
export { coversRule } from './permissions/covers-rule'
export { prunePermissions, scanPermissions } from './permissions/permission-scan'
export { registerRecommendedRules } from './permissions/recommended-rules'
export { createProgramAnswers, type ProgramAnswers } from './programs/program-answers'
export { projectLookups } from './project-lookups'
export type { ProjectSandboxes } from './project-sandboxes'
export { registerReadinessService } from './readiness/readiness-service'
export { findProject, findProjectByDirectory, listProjects, type RepositoryRow } from './records/repository-record'
export {
  fieldsOfCreatedIssue,
  findSubtab,
  findTab,
  findTabBySession,
  findTabByWorktree,
  listHeldIssues,
  listTabsOfProject,
  loadSubtabs,
  readUnfinishedMessages,
  resolveTabCwd,
  storeLaunchParams,
  storePullRequest,
  storeShellType,
  storeUnfinishedMessages,
  type TabRow,
} from './records/tab-record'
export { fetchRemote } from './remotes/fetch-remote'
export { findEpicBranch } from './remotes/find-epic-branch'
export { findEpicPrBase } from './remotes/find-epic-pr-base'
export { assertNotRefused, notingRefusal } from './remotes/refused-pushes'
export { createLoginLookup } from './remotes/remote-login'
export { assertBasePublished } from './remotes/starting-point'
export {
  describeMerge,
  mergeBaseIntoEpic,
  type SyncRequest as UpstreamSyncRequest,
  type SyncResult as UpstreamSyncResult,
  statusOfMerge,
  syncUpstreamNative,
} from './remotes/sync-upstream'
export { createWorkBaseResolver, type ResolveWorkBase } from './remotes/work-base'
export { registerRepositoryWindowService } from './repository-window-service'
export { registerRunConfigService } from './run-configs/run-config-service'
export { registerDrafts } from './tabs/drafts'
export { forwardWorkerTabToReviewer, type HandOver, withCommandPath } from './tabs/hand-over'
export type { TabProcesses } from './tabs/tab-processes'
export type { TabUsage } from './tabs/tab-usage'
export { releaseVacancy, reserveVacancy, type Vacancy } from './tabs/vacancies'
export { registerTemplateService } from './templates'
export { registerPendingMerges } from './windows/pending-merges'
export { registerProjectWindowRequests } from './windows/project-window-requests'
export { createProjectWindows } from './windows/project-windows'
export { registerStartupRequests } from './windows/startup-requests'
export {
  createTemplateHostOpener,
  registerIvraDirectoryService,
  registerWorkflowRequests,
  resolveTrackerDefaults,
  resolveWorkflowConfig,
} from './workflow'
export { registerGitHandlers } from './worktrees/git-handlers'
export { addAgentBranch, isAgentBranch, recordingNewBranch } from './worktrees/made-branches'
export { allowBranchOfIssue, isBranchOfIssue, isMadeForAgents, isOwnBranch } from './worktrees/own-branches'
export { removeTabWorktree } from './worktrees/remove-worktree'
export { repairWorktree } from './worktrees/repair-worktree'
