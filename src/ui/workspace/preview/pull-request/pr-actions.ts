import { isMerged, type PrDetails, type PullRequestParams } from '@shared/pull-requests'
import {
  type AgentTab,
  fetchBoardItems,
  pollPrDetailsUntilMergeable,
  selectHasUncommittedChanges,
  setIssueStatusOptimistic,
  useBoardStore,
  useGitStatusStore,
} from '@ui/project'
import { emitIvraMessage } from '@ui/session/conversation'
import { dismissCompletedTab, finishMerge, updatePrDetails } from '@ui/session/launch'
import { findTab, useTabs, workingDirectoryOf } from '@ui/session/tabs'
import { computeMergeState } from './merge-state'

const ASSIGN_REVIEWERS_PROMPT =
  "Please assign reviewers to this PR. Use list_available_pr_reviewers to find available PR reviewers and list_issue_tracker_teammates to find issue tracker teammates. Correlate the two lists and suggest reviewer assignments. Also offer to reassign the issue to a teammate if I'd like."
const ASSIGN_REVIEWERS_STATUS_LINES = [
  'Finding reviewers for this PR…',
  'Looking up available reviewers…',
  'Pulling up the reviewer list…',
  'Checking who can review this…',
  'Searching for reviewers…',
]
const RESOLVE_CONFLICTS_STATUS_LINES = [
  'Asking the agent to resolve conflicts…',
  'Sending conflict resolution request…',
  'Requesting merge conflict resolution…',
]

export function requestOf(tab: AgentTab, prNumber: number): PullRequestParams {
  return { worktree_path: workingDirectoryOf(tab), pr_number: prNumber, tab_id: tab.id }
}

/** Resolves with the first answer; further ones follow until the host knows whether it can be merged. */
export function refreshPullRequest(tabId: string): Promise<void> {
  const tab = findTab(tabId)
  if (!tab?.pullRequest) return Promise.resolve()
  const request = requestOf(tab, tab.pullRequest.number)
  return new Promise((resolve, onError) => {
    const onDetails = (details: PrDetails) => resolve(showDetails(tabId, details))
    pollPrDetailsUntilMergeable(() => WindowBridge.tracker.getPrDetails(request), onDetails, onError)
  })
}

/** For refreshes that the user did not ask for. The poll logs a failure. */
export const refreshQuietly = (tabId: string) => refreshPullRequest(tabId).catch(() => {})

function showDetails(tabId: string, details: PrDetails): void {
  // The tab may have gone on to its next issue.
  if (findTab(tabId)?.pullRequest?.number === details.number) updatePrDetails(tabId, details)
}

export function askForReviewers(tabId: string): void {
  askAgent(tabId, ASSIGN_REVIEWERS_STATUS_LINES, ASSIGN_REVIEWERS_PROMPT)
}

export function askToResolveConflicts(tabId: string, base: string): void {
  const task = base
    ? `Please resolve merge conflicts on the current branch. This PR targets ${base} — merge or rebase against it, resolve any conflicts, and push.`
    : 'Please check for merge conflicts on the current branch, resolve them, and push.'
  askAgent(tabId, RESOLVE_CONFLICTS_STATUS_LINES, `${task} After pushing, call get_pr_details to refresh the PR state.`)
}

function askAgent(tabId: string, statusLines: string[], prompt: string): void {
  emitIvraMessage(tabId, statusLines[Math.floor(Math.random() * statusLines.length)] ?? '', 'info', 'highlight')
  WindowBridge.sdk.send(tabId, prompt)
}

/** Moves the issue to AI review and ends the session. What was done before a failure stays done. */
export async function sendForAiReview(tab: AgentTab, issueNumber: number): Promise<void> {
  const { trackerParams } = useBoardStore.getState()
  if (!trackerParams) return
  const issue = { ...trackerParams, issue_number: issueNumber }
  await setIssueStatusOptimistic(String(issueNumber), statusName('in_review') ?? 'AI Review')
  if (trackerParams.label) await WindowBridge.tracker.addLabel({ ...issue, labels: [trackerParams.label] })
  const body = 'Submitting for AI review. PR created, ready for automated review.'
  await WindowBridge.tracker.postIssueComment({ ...issue, body })
  // Trackers take a moment to list a change.
  await new Promise((resolve) => setTimeout(resolve, 250))
  await fetchBoardItems('manual')
  await endSessionOfTab(tab)
}

/** False when the host no longer allows the merge: the tab's details then say why. Rejects when the merge fails. */
export async function mergePullRequest(tab: AgentTab, prNumber: number, issueNumber?: number): Promise<boolean> {
  const request = requestOf(tab, prNumber)
  if (useBoardStore.getState().trackerParams?.provider !== 'local') {
    const details = await WindowBridge.tracker.getPrDetails(request)
    const { state } = computeMergeState(details)
    // Azure DevOps and Bitbucket never say whether a pull request can be merged; null means "not yet".
    const isUnreported = state === 'checking' && details.mergeable === undefined
    if (state !== 'ready' && state !== 'unstable' && !isUnreported) {
      showDetails(tab.id, details)
      if (state === 'checking') void refreshQuietly(tab.id)
      return false
    }
  }

  if (issueNumber) await WindowBridge.pr.addPendingMerge(useTabs.getState().projectId, { issueNumber, prNumber })
  const { merged, message } = await WindowBridge.tracker
    .mergePr({ ...request, merge_method: 'squash', delete_branch: true })
    .catch(async (error) => {
      // The host can have merged all the same, when its answer was lost or it only refused to delete the branch.
      const details = await WindowBridge.tracker.getPrDetails(request).catch(() => undefined)
      if (details && isMerged(details)) return { merged: true, message: '' }
      throw error
    })
    // Also after a refusal, which may be a conflict that the bar does not know of yet.
    .finally(() => void refreshQuietly(tab.id))
  if (!merged) throw new Error(message)
  if (issueNumber) {
    await finishMerge({ issueNumber, prNumber }).catch((error) =>
      console.error('[PrControlBar] Post-merge status/comment failed:', error),
    )
  }
  return true
}

const statusName = (id: string) => useBoardStore.getState().boardStatuses.find((status) => status.id === id)?.name

/** Closing a tab removes its worktree, so a tab with uncommitted files only loses its session. */
export async function endSessionOfTab(tab: AgentTab): Promise<void> {
  const worktreePath = workingDirectoryOf(tab)
  await useGitStatusStore.getState().requestRefresh(worktreePath)
  if (!selectHasUncommittedChanges(worktreePath)(useGitStatusStore.getState())) return dismissCompletedTab(tab.id)
  WindowBridge.sdk.kill(tab.id)
  emitIvraMessage(tab.id, 'The session has ended. This tab stays open because its worktree has unsaved changes.')
}
