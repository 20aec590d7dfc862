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
export { planForActiveSprint, type SprintBoard, sprintBoardOf } from './composites/sprints'
export {
  type ConditionalStatusChange,
  IssueNotFoundError,
  type IssueTrackerProvider,
  type NewIssueOptions,
  type StatusChange,
} from './contracts/issue-tracker'
export type { NewReviewComment, PrFilter, SourceControlProvider } from './contracts/source-control'
export { registerCredentialService } from './credentials/credential-service'
export { loadCredentials, resolveStorage } from './credentials/credential-store'
export { readStoredAccounts } from './credentials/stored-accounts'
export { type GitLogin, gitLoginOf, withGitAuth } from './git/git-login'
export { githubGraphqlUrl, githubRestRoot, githubWebRoot } from './github/rest-root'
export { ApiClient } from './http/api-client'
export type { ApiAnswer } from './http/api-error'
export { describeNetworkError } from './http/network-error'
export { localhostTolerantFetch } from './http/service-fetch'
export { upsertIvraIssue, upsertIvraIssues } from './issue-registry/issue-registry'
export { buildIvraUri, issueUrisOf, registryKeyOf } from './issue-registry/issue-uri'
export { LocalSourceControl } from './local/local-source-control'
export { LocalTracker } from './local/local-tracker'
export { mergeIntoBranch } from './local/merge-branches'
export { removeAbandonedMergeWorktrees } from './local/merge-worktree'
export { fastForwardBranch } from './local/move-branch'
export { seedLocalStatuses } from './local/seed-statuses'
export { loadOAuthConfig } from './oauth/oauth-config'
export { bootstrapProviders, type Providers } from './providers/bootstrap-providers'
export type { Place } from './providers/place'
export { hostOf, publicHosts } from './public-hosts'
export { type ConfiguredHosts, type ParsedRemote, parseRemote, type SourceControlHost } from './remotes/parse-remote'
export { probeRemoteAccess } from './remotes/probe-remote-access'
export { readRemoteUrls } from './remotes/remote-url'
export { type RemoteMatch, resolveRemoteCredential } from './remotes/resolve-remote-credential'
export { registerTrackerRequests } from './tracker-requests/register-tracker-requests'
