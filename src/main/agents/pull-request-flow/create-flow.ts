import { assertBasePublished, recordingNewBranch, storePullRequest } from '@main/projects'
import type { CreatedPullRequest } from '@shared/pull-requests'
import { slugifyBranchPart } from '@shared/slugify'
import { type Flow, runStep, SKIPPED } from './flow-step'
import { checkoutOrCreateBranch, commitStaged, push, stageAll } from './git-steps'
import { leaveMergedCommits } from './leave-merged-commits'
import { syncSandbox } from './sandbox-step'
import { createTrackingIssue, type TrackingIssue } from './tracking-issue'

/** For colleagues at a host, until the agent or the user describes the work. Locally nobody else reads them. */
const BODIES = {
  issue: '_Tracking issue — body will be updated by agent._',
  pullRequest: '_In progress — description will be updated shortly._',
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

/** Turns the work in a worktree into an issue, a branch, a commit and a pull request. Updates `checkpoint` as it goes. */
export async function runCreateFlow(
  flow: Flow,
  { title, includeIssueKey }: NewPullRequest,
  checkpoint: PrFlowCheckpoint,
): Promise<CreatedPullRequest> {
  const { tabId, worktreePath, providers } = flow
  const { login, repoWindowId } = await providers.matchWorktreeRemotes({ worktreePath, tabId })
  const base = await flow.resolveWorkBase(worktreePath)
  const bodies = base.isRemote ? BODIES : { issue: '', pullRequest: '' }

  const issue = await runStep(flow, 'createIssue', async () => {
    const keep = (made: TrackingIssue) => (checkpoint.issue = made)
    const created = checkpoint.issue ?? (await createTrackingIssue(flow, { title, body: bodies.issue }, keep))
    return { issueKey: created.issueKey, issueNumber: created.issueNumber }
  })
  const keyedTitle = `${issue.issueKey} - ${title}`
  const commitMessage = includeIssueKey ? keyedTitle : title
  const branchName = [`task/${issue.issueKey}`, slugifyBranchPart(title, 100)].filter(Boolean).join('-')

  if (checkpoint.sandboxSynced) flow.report({ step: 'syncSandbox', status: 'done' })
  else {
    const newBranch = { name: branchName, directory: worktreePath }
    checkpoint.sandboxSynced = await recordingNewBranch(flow.connection, newBranch, () =>
      syncSandbox(flow, { branchName, commitMessage }),
    )
  }

  const { branch } = await runStep(flow, 'createBranch', async () => {
    checkpoint.branchName = await checkoutOrCreateBranch(flow, checkpoint.branchName ?? branchName)
    return { branch: checkpoint.branchName }
  })
  // A retry commits and pushes again, so that a fix made after the failure reaches the pull request.
  await stageAll(flow)
  await runStep(flow, 'commit', async () => {
    await commitStaged(flow, commitMessage)
    await leaveMergedCommits(flow, base)
    return undefined
  })
  await runStep(flow, 'push', async () => {
    // There may be an origin whose host Ivra has no account for. The pull request is local then.
    if (!base.isRemote) return SKIPPED
    await assertBasePublished(worktreePath, base, login)
    await push(flow, login, ['-u', 'origin', `refs/heads/${branch}:refs/heads/${branch}`])
  })
  flow.broadcastIvraEvent(tabId, 'ivra.v1.issueAssociated', { number: issue.issueNumber, title }, repoWindowId)

  const pr = { title: keyedTitle, head: branch, base: base.branch, body: bodies.pullRequest }
  const { prNumber, prUrl } = await runStep(flow, 'createPr', async () => {
    // Like an agent's, the pull request is local when the host has no account.
    const opened = await providers.withSourceControl({ tab_id: tabId, cwd: worktreePath }, (_, pullRequests) =>
      pullRequests.createOrFind(pr, issue.issueNumber),
    )
    return { prNumber: opened.number, prUrl: opened.url }
  })
  // Not left to the page that asked: it may have been reloaded, and would offer to create the pull request again.
  storePullRequest(flow.connection, tabId, prNumber, prUrl)
  flow.broadcastIvraEvent(tabId, 'ivra.v1.pullRequestAssociated', { number: prNumber, url: prUrl }, repoWindowId)
  return { ...issue, issueUrl: checkpoint.issue?.issueUrl ?? '', branch, prNumber, prUrl }
}
