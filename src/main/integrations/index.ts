export {
  completeEpicIfReady,
  finalizeEpic,
  findEpicOf,
  resolveEpicBaseBranch,
  startEpic,
} from './composites/epics'
export { completeSubtaskReview, submitWork } from './composites/finish-work'
export { claimIssues, moveIssues } from './composites/move-issues'
export { IncompleteIssueError, PartlyDoneError } from './composites/partly-done-error'
export { quickCreateIssue } from './composites/quick-create-issue'
export { planForActiveSprint, sprintBoardOf } from './composites/sprints'
export type {
  ConditionalStatusChange,
  IssueTrackerProvider,
  StatusChange,
} from './contracts/issue-tracker'
export type { PrFilter, SourceControlProvider } from './contracts/source-control'
export { registerCredentialService } from './credentials/credential-service'
export { readStoredAccounts } from './credentials/stored-accounts'
export { type GitLogin, gitLoginOf, withGitAuth } from './git/git-login'
export { githubGraphqlUrl, githubRestRoot, githubWebRoot } from './github/rest-root'
export { ApiClient } from './http/api-client'
export type { ApiAnswer } from './http/api-error'
export { localhostTolerantFetch } from './http/service-fetch'
export { upsertIvraIssue } from './issue-registry/issue-registry'
export { buildIvraUri, issueUrisOf, registryKeyOf } from './issue-registry/issue-uri'
export { LocalSourceControl } from './local/local-source-control'
export { mergeIntoBranch } from './local/merge-branches'
export { removeAbandonedMergeWorktrees } from './local/merge-worktree'
export { fastForwardBranch } from './local/move-branch'
export { seedLocalStatuses } from './local/seed-statuses'
export { loadOAuthConfig } from './oauth/oauth-config'
export { bootstrapProviders, type Providers } from './providers/bootstrap-providers'
export type { Place } from './providers/place'
export { remoteProviders } from './providers/remote-providers'
export { hostOf, publicHosts } from './public-hosts'
export { type ParsedRemote, parseRemote } from './remotes/parse-remote'
export { probeRemoteAccess } from './remotes/probe-remote-access'
export { readRemoteUrls } from './remotes/remote-url'
export { resolveRemoteCredential } from './remotes/resolve-remote-credential'
export { registerTrackerRequests } from './tracker-requests/register-tracker-requests'
