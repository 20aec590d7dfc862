import { logger } from '@main/core/logging/logger'
import {
  buildIvraUri,
  IncompleteIssueError,
  planForActiveSprint,
  registryKeyOf,
  sprintBoardOf,
} from '@main/integrations'
import {
  createLoginLookup,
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
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import type { Flow } from './flow-step'

export interface TrackingIssue {
  issueKey: string
  issueNumber: number
  issueUrl: string
}

/** The issue that the tab's agent works on. */
export interface DispatchedIssue extends TrackingIssue {
  /** The branch that its pull request goes into. */
  prBase: string
  openPr?: PullRequestRef
}

/** Undefined for a tab without an issue, and when the tracker no longer has it. */
export async function findDispatchedIssue(flow: Flow): Promise<DispatchedIssue | undefined> {
  const { connection, providers, tabId, worktreePath: directory } = flow
  const number = Number(findTab(connection, tabId)?.dispatched_issue_number)
  if (!number) return undefined
  const params = await trackerParamsOf(flow)
  const issue = await providers
    .withTracker(params, (tracker) => tracker.getIssue(number))
    .catch((error) => {
      if (!isIssueNotFoundError(error)) throw error
    })
  if (!issue) return undefined

  const base = await flow.resolveWorkBase(directory)
  const epic = epicNumberOf(issue)
  const place = { directory, base, loginFor: createLoginLookup(flow) }
  const { prBase, pr } = await providers.withSourceControl({ tab_id: tabId, cwd: directory }, async (_, prs) => ({
    prBase: epic ? await findEpicPrBase(prs, epic, place) : base.branch,
    pr: await prs.find(number),
  }))
  const issueKey = branchKeyOf(params, number)
  if (!prBase)
    throw new Error(`${issueKey} belongs to epic ${epic}, whose branch has no open pull request. Open one first`)
  return { issueKey, issueNumber: number, issueUrl: issue.url, prBase, ...(pr && !pr.merged && { openPr: pr }) }
}

/** "#12" cannot be part of a branch name. */
const branchKeyOf = (params: TrackerParams, number: number) => registryKeyOf(params, number).replace('#', 'ISSUE-')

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

  function record({ number, url }: CreatedItem): TrackingIssue {
    const issue = { issueKey: branchKeyOf(params, number), issueNumber: number, issueUrl: url }
    onCreated(issue)
    register(flow, params, number, title)
    flow.broadcastIvraEvent('', 'ivra.v1.boardChanged', {}, params.repository_window_id)
    return issue
  }

  const issue = await providers
    .withTracker(params, (tracker) => tracker.createIssue(title, body, { status }))
    .then(record, (error) => {
      // For example on GitHub, with a token that may write issues but not the project board.
      if (error instanceof IncompleteIssueError) record(error.issue)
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
  const issueKey = registryKeyOf(params, number)
  const uri = buildIvraUri(`${params.repository_window_id}`, `${params.provider}`, issueKey)
  try {
    upsertIvraIssueAndLinkSession(connection, { tabId, issueKey, title, uri })
  } catch (error) {
    logger.warn('ivra-issue', 'pr-flow-upsert', `Failed: ${errorMessageOf(error)}`)
  }
}
