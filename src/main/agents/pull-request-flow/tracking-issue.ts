import { callsOf } from '@main/core/calls/service-registry'
import { logger } from '@main/core/logging/logger'
import { buildIvraUri, IncompleteIssueError, planForActiveSprint, sprintBoardOf } from '@main/integrations'
import {
  createLoginLookup,
  fieldsOfCreatedIssue,
  findEpicPrBase,
  findTab,
  resolveTrackerDefaults,
  resolveWorkflowConfig,
} from '@main/projects'
import { upsertIvraIssueAndLinkSession } from '@main/usage'
import { epicNumberOf } from '@shared/epic-of-issue'
import { errorMessageOf, isIssueNotFoundError } from '@shared/error-message'
import type { CreatedItem, TrackerParams } from '@shared/issues'
import type { PullRequestRef } from '@shared/pull-requests'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { formatIssueKey } from '@shared/trackers'
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import type { Flow } from './flow-step'

export interface TrackingIssue {
  issueKey: string
  issueNumber: number
  issueUrl: string
}

/** The issue that the work in a tab is for. */
export interface IssueOfWork extends TrackingIssue {
  /** The branch that its pull request goes into. */
  prBase: string
  openPr?: PullRequestRef
}

/**
 * The issue of the tab's agent, or else the one that `branch` is named after: a worker's tab is freed when its agent ends,
 * and an interrupted create flow has made its issue already.
 */
export async function findIssueOfWork(flow: Flow, branch: string | undefined): Promise<IssueOfWork | undefined> {
  const { connection, providers, tabId, worktreePath: directory } = flow
  const place = { tab_id: tabId, cwd: directory }
  const number =
    Number(findTab(connection, tabId)?.dispatched_issue_number) ||
    (branch && (await providers.withSourceControl(place, (_, prs) => prs.findIssueOfBranch(branch))))
  if (!number) return undefined
  const params = await trackerParamsOf(flow)
  const issue = await providers
    .withTracker(params, (tracker) => tracker.getIssue(number))
    .catch((error) => {
      if (!isIssueNotFoundError(error)) throw error
      // On GitHub it may only have been taken off the board, and a new one would be a duplicate.
      const advice = 'If it still exists, put it back on the board. Otherwise ask the agent to open the pull request.'
      throw new Error(`${errorMessageOf(error)}. ${advice}`, { cause: error })
    })

  const base = await flow.resolveWorkBase(directory)
  const epic = epicNumberOf(issue)
  const { prBase, pr } = await providers.withSourceControl(place, async (_, prs) => ({
    prBase: epic
      ? await findEpicPrBase(prs, epic, { directory, base, loginFor: createLoginLookup(flow) })
      : base.branch,
    pr: await prs.find(number),
  }))
  const issueKey = branchKeyOf(params, number)
  if (!prBase)
    throw new Error(`${issueKey} belongs to epic ${epic}, whose branch has no open pull request. Open one first`)
  return { issueKey, issueNumber: number, issueUrl: issue.url, prBase, ...(pr && !pr.merged && { openPr: pr }) }
}

/** "#12" cannot be part of a branch name. */
const branchKeyOf = (params: TrackerParams, number: number) => formatIssueKey(number, params).replace('#', 'ISSUE-')

/** Calls `onCreated` as soon as the issue exists, so that a later failure does not lead to a second one. */
export async function createTrackingIssue(
  flow: Flow,
  { title, body }: { title: string; body: string },
  onCreated: (issue: TrackingIssue) => void,
): Promise<TrackingIssue> {
  const { connection, providers, tabId } = flow
  const workflow = resolveWorkflowConfig(connection, tabId)
  const params = await trackerParamsOf(flow)
  const [status] = resolveRoleStatusDisplayNames(workflow, 'in_progress')

  async function record({ number, url }: CreatedItem): Promise<TrackingIssue> {
    const issue = { issueKey: branchKeyOf(params, number), issueNumber: number, issueUrl: url }
    onCreated(issue)
    register(flow, params, number, title)
    // Windows are told with the pull request: a finished tab that follows an issue without one closes when the user leaves it.
    const fields = fieldsOfCreatedIssue(findTab(connection, tabId), number, title)
    await callsOf(flow.registry, RepositoryWindowService).updateTab({ tabId, ...fields })
    flow.broadcastIvraEvent('', 'ivra.v1.boardChanged', {}, params.repository_window_id)
    return issue
  }

  const issue = await providers
    .withTracker(params, (tracker) => tracker.createIssue(title, body, { status }))
    .then(record, async (error) => {
      // For example on GitHub, with a token that may write issues but not the project board.
      if (error instanceof IncompleteIssueError) await record(error.issue)
      throw error
    })

  const sprints = sprintBoardOf(workflow)
  if (sprints) await providers.withTracker(params, (tracker) => planForActiveSprint(tracker, sprints, [issue.issueKey]))
  return issue
}

async function trackerParamsOf({ providers, tabId }: Flow): Promise<TrackerParams> {
  const { projectId, projectDirectory } = providers.placeOf({ tab_id: tabId })
  const place = { tab_id: tabId, repository_window_id: projectId }
  const { project_owner, repo } = await providers.remoteParamsOf(place)
  return { provider: 'github', project_owner, repo, ...(await resolveTrackerDefaults(projectDirectory)), ...place }
}

/** Counts the tab's session towards the issue in the usage reports. */
function register({ connection, tabId }: Flow, params: TrackerParams, number: number, title: string): void {
  const issueKey = formatIssueKey(number, params)
  const uri = buildIvraUri(`${params.repository_window_id}`, `${params.provider}`, issueKey)
  try {
    upsertIvraIssueAndLinkSession(connection, { tabId, issueKey, title, uri })
  } catch (error) {
    logger.warn('ivra-issue', 'pr-flow-upsert', `Failed: ${errorMessageOf(error)}`)
  }
}
