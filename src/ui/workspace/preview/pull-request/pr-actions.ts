import { isFinished, isMerged, type PrDetails } from '@shared/pull-requests'
import {
  type AgentTab,
  fetchBoardItems,
  selectHasUncommittedChanges,
  setIssueStatusOptimistic,
  statusNameOf,
  useBoardStore,
  useGitStatusStore,
} from '@ui/project'
import { emitIvraMessage } from '@ui/session/conversation'
import {
  dismissCompletedTab,
  endSession,
  finishMerge,
  prRequestOf,
  refreshQuietly,
  updatePrDetails,
} from '@ui/session/launch'
import { isPersistentTab, useTabs, workingDirectoryOf } from '@ui/session/tabs'
import { tellFailure } from '@ui/shell'
import { computeMergeState, isMergeOffered } from './merge-state'

const ASSIGN_REVIEWERS_PROMPT =
  "Please find reviewers for this PR. Use list_available_pr_reviewers to find available PR reviewers and list_issue_tracker_teammates to find issue tracker teammates. Correlate the two lists and suggest reviewers. None of your tools can request a review, so give me the PR's address and tell me to do it there. Also offer to reassign the issue to a teammate if I'd like."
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
  await setIssueStatusOptimistic(String(issueNumber), statusNameOf('in_review') ?? 'AI Review')
  await WindowBridge.tracker.addLabel({ ...issue, labels: [trackerParams.label] })
  const body = 'Submitting for AI review. PR created, ready for automated review.'
  await WindowBridge.tracker.postIssueComment({ ...issue, body })
  // Trackers take a moment to list a change.
  await new Promise((resolve) => setTimeout(resolve, 250))
  await fetchBoardItems('manual')
  await endSessionOfTab(tab)
}

/**
 * "changed" when the pull request is no longer as it was shown, and "impossible" when it cannot be merged now. The tab's
 * details say why.
 */
type MergeAnswer = 'merged' | 'changed' | 'impossible'

interface Merge {
  /** The details that the user has seen. */
  shown: PrDetails
  issueNumber: number | undefined
  isRemoteHost: boolean
}

/** Merges exactly what was shown. Rejects when the merge fails. */
export async function mergePullRequest(tab: AgentTab, merge: Merge): Promise<MergeAnswer> {
  const { shown, issueNumber, isRemoteHost } = merge
  const { number: prNumber, headRefOid } = shown
  const request = prRequestOf(tab, prNumber)
  const read = () => WindowBridge.tracker.getPrDetails(request)
  // The local merge compares everything itself, and names the files that conflict.
  if (isRemoteHost) {
    const details = await read()
    if (!isStillAsShown(details, shown)) {
      updatePrDetails(tab.id, details)
      if (details.mergeable === null) void refreshQuietly(tab.id)
      const isNew = !isFinished(details) && details.headRefOid !== headRefOid
      return isNew || isMergeOffered(details) ? 'changed' : 'impossible'
    }
  }

  const pending = issueNumber && { issueNumber, prNumber, isLocal: !isRemoteHost }
  if (pending) await WindowBridge.pr.addPendingMerge(useTabs.getState().projectId, pending)
  const { merged, message, missesNewCommits } = await WindowBridge.tracker
    .mergePr({ ...request, merge_method: 'squash', delete_branch: true, reviewed_commit: headRefOid })
    .catch(async (error) => {
      // The host can have merged all the same, when its answer was lost or it only refused to delete the branch.
      const details = await read().catch(() => undefined)
      if (details && isMerged(details)) return { merged: true, message: '', missesNewCommits: false }
      throw error
    })
    // Also after a refusal, which may be a conflict that the bar does not know of yet.
    .finally(() => void refreshQuietly(tab.id))
  if (!merged) {
    const details = await read().catch(() => shown)
    if (details.headRefOid === headRefOid) throw new Error(message)
    updatePrDetails(tab.id, details)
    return 'changed'
  }
  if (missesNewCommits) {
    tellFailure(`PR #${prNumber} was merged without its newest commits`)(
      `They arrived during the merge. The branch ${shown.headRefName} was kept.`,
    )
  }
  if (pending) {
    await finishMerge(pending, shown).catch(
      tellFailure(`PR #${prNumber} is merged, but issue ${issueNumber} could not be updated`),
    )
  }
  return 'merged'
}

function isStillAsShown(details: PrDetails, shown: PrDetails): boolean {
  if (isFinished(details) || details.headRefOid !== shown.headRefOid) return false
  const { state } = computeMergeState(details)
  // Azure DevOps and Bitbucket never say whether a pull request can be merged.
  if (state === 'ready' || (state === 'unknown' && details.mergeable === undefined)) return true
  return state === 'unstable' && computeMergeState(shown).state === 'unstable'
}

/**
 * A worker or reviewer becomes free for its next issue. Any other tab is closed, which removes its worktree, so one with
 * uncommitted files only loses its session.
 */
export async function endSessionOfTab(tab: AgentTab): Promise<void> {
  if (isPersistentTab(tab)) return endSession(tab.id)
  const worktreePath = workingDirectoryOf(tab)
  await useGitStatusStore.getState().requestRefresh(worktreePath)
  if (!selectHasUncommittedChanges(worktreePath)(useGitStatusStore.getState())) return dismissCompletedTab(tab.id)
  WindowBridge.sdk.kill(tab.id, tab.runId)
  emitIvraMessage(tab.id, 'The session has ended. This tab stays open because its worktree has unsaved changes.')
}
