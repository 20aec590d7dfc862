import { findTip } from '@main/core/git/refs'
import {
  assertBasePublished,
  findTab,
  isBranchOfIssue,
  isMadeForAgents,
  recordingNewBranch,
  storePullRequest,
} from '@main/projects'
import { parseEpicBranch } from '@shared/epic-branch'
import { type CreatedPullRequest, isCopyForPr, NO_DESCRIPTION } from '@shared/pull-requests'
import { slugifyBranchPart } from '@shared/slugify'
import { isBaseBranch, type WorkBase } from '@shared/work-base'
import { deliverCopy } from './deliver-copy'
import { type Flow, runStep, SKIPPED } from './flow-step'
import { checkoutOrCreateBranch, commitStaged, push, stageAll } from './git-steps'
import { findMergedCommit, leaveMergedCommits } from './leave-merged-commits'
import { runGit } from './run-git'
import { syncSandbox } from './sandbox-step'
import { createTrackingIssue, findIssueOfWork, type IssueOfWork, type TrackingIssue } from './tracking-issue'

/** For colleagues at a host, until the agent or the user describes the work. Locally nobody else reads them. */
const BODIES = {
  issue: '_Tracking issue — body will be updated by agent._',
  pullRequest: NO_DESCRIPTION,
}

/** The results of a tab's create flow so far. A retry reuses them. */
export interface PrFlowCheckpoint {
  issue?: TrackingIssue
  sandboxSynced?: boolean
  branchName?: string
}

interface NewPullRequest {
  title: string
  /** Puts the issue's key before the commit message. */
  includeIssueKey: boolean
}

/**
 * Turns the work in a worktree into an issue, a branch, a commit and a pull request, or uses the issue and the branch that
 * the tab's agent works on. Updates `checkpoint` as it goes.
 */
export async function runCreateFlow(
  flow: Flow,
  { title, includeIssueKey }: NewPullRequest,
  checkpoint: PrFlowCheckpoint,
): Promise<CreatedPullRequest> {
  const { tabId, worktreePath, providers } = flow
  const { login, repoWindowId } = await providers.matchWorktreeRemotes({ worktreePath, tabId })
  const base = await flow.resolveWorkBase(worktreePath)
  const bodies = base.isRemote ? BODIES : { issue: '', pullRequest: '' }

  const merged = await findMergedCommit(flow)
  let known: IssueOfWork | undefined
  const issue = await runStep(flow, 'createIssue', async () => {
    // What follows the merge is new work.
    if (!merged && !checkpoint.issue) known = await findIssueOfWork(flow, await readWorkBranch(flow, base))
    const keep = (made: TrackingIssue) => (checkpoint.issue = made)
    const { issueKey, issueNumber } =
      known ?? checkpoint.issue ?? (await createTrackingIssue(flow, { title, body: bodies.issue }, keep))
    return { issueKey, issueNumber, ...(known && SKIPPED) }
  })
  const keyedTitle = `${issue.issueKey} - ${title}`
  const commitMessage = includeIssueKey ? keyedTitle : title
  const branchName = [`task/${issue.issueKey}`, slugifyBranchPart(title, 100)].filter(Boolean).join('-')

  if (checkpoint.sandboxSynced) flow.report({ step: 'syncSandbox', status: 'done' })
  else {
    const newBranch = { name: branchName, directory: worktreePath }
    // In its sandbox, the agent is on the branch of its issue already.
    const sync = known ? { commitMessage } : { branchName, commitMessage }
    checkpoint.sandboxSynced = await recordingNewBranch(flow.connection, newBranch, () => syncSandbox(flow, sync))
  }

  const { branch } = await runStep(flow, 'createBranch', async () => {
    const present = known && (await readWorkBranch(flow, base))
    if (present) return { branch: present, ...SKIPPED }
    checkpoint.branchName = await checkoutOrCreateBranch(flow, checkpoint.branchName ?? branchName)
    return { branch: checkpoint.branchName }
  })
  // A retry commits and pushes again, so that a fix made after the failure reaches the pull request.
  await stageAll(flow)
  await runStep(flow, 'commit', async () => {
    await commitStaged(flow, commitMessage)
    if (merged) await leaveMergedCommits(flow, base, merged)
    return undefined
  })
  const openPr = known?.openPr
  const copiedPr = openPr && isCopyForPr(branch, openPr.prNumber) ? openPr.prNumber : undefined
  let prUrl = ''
  await runStep(flow, 'push', async () => {
    if (copiedPr) {
      const { url, isLocal } = await deliverCopy(flow, branch, copiedPr)
      prUrl = url
      return isLocal ? SKIPPED : undefined
    }
    // There may be an origin whose host Ivra has no account for. The pull request is local then.
    if (!base.isRemote) return SKIPPED
    await assertBasePublished(worktreePath, base, login)
    await push(flow, login, ['-u', 'origin', `refs/heads/${branch}:refs/heads/${branch}`])
  })

  const prBase = known?.prBase ?? base.branch
  const pr = { title: keyedTitle, head: branch, base: prBase, body: bodies.pullRequest }
  const { prNumber } = await runStep(flow, 'createPr', async () => {
    if (copiedPr) return { prNumber: copiedPr, ...SKIPPED }
    // Like an agent's, the pull request is local when the host has no account.
    const opened = await providers.withSourceControl({ tab_id: tabId, cwd: worktreePath }, (_, pullRequests) =>
      pullRequests.createOrFind(pr, issue.issueNumber),
    )
    prUrl = opened.url
    return { prNumber: opened.number, prUrl }
  })
  associatePullRequest(flow, tabId, prNumber, prUrl)
  const { issueKey, issueNumber } = issue
  // An earlier attempt may have created it.
  if (findTab(flow.connection, tabId)?.last_created_issue_number === issueNumber) {
    flow.broadcastIvraEvent(tabId, 'ivra.v1.issueAssociated', { number: issueNumber, title }, repoWindowId)
  }
  const issueUrl = (known ?? checkpoint.issue)?.issueUrl ?? ''
  return { issueKey, issueNumber, issueUrl, ...(known && { isKnownIssue: true }), branch, prNumber, prUrl }
}

/** Stored here, since a page that is just reloading misses the event, and would offer to create the pull request again. */
export function associatePullRequest(
  { connection, broadcastIvraEvent }: Pick<Flow, 'connection' | 'broadcastIvraEvent'>,
  tabId: string,
  number: number,
  url: string,
): void {
  storePullRequest(connection, tabId, number, url)
  const projectId = findTab(connection, tabId)?.repository_window_id
  broadcastIvraEvent(tabId, 'ivra.v1.pullRequestAssociated', { number, url }, projectId)
}

/** The branch that is checked out, unless it is somebody else's, or one that work on an issue only starts from. */
async function readWorkBranch(flow: Flow, base: WorkBase): Promise<string | undefined> {
  const branch = (await runGit(flow, ['branch', '--show-current'])).stdout.trim()
  const tab = findTab(flow.connection, flow.tabId)
  const isStart = branch === tab?.base_branch || isBaseBranch(base, branch) || parseEpicBranch(branch).isEpicSubtaskPr
  if (isStart || !branch || !tab) return undefined
  // The agent may only have looked at the branch of a colleague.
  const isPublished = await findTip(flow.worktreePath, `refs/remotes/origin/${branch}`)
  if (!isPublished || (await isMadeForAgents(flow, flow.tabId, branch))) return branch
  return (await isBranchOfIssue(flow, tab, branch)) ? branch : undefined
}
