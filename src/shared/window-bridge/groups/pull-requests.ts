import type { CreatedPullRequest, PendingMerge, PrFlowRun, PrStepProgress, ShownPullRequest } from '../../pull-requests'
import { command, registeredSubscription, request, subscription } from '../member'

type OfTab = (tabId: string, callback: (progress: PrStepProgress) => void) => () => void

export const pullRequestMembers = {
  'pr.beginCreate': request<[tabId: string, title: string, includeIssueKey: boolean], CreatedPullRequest>(),
  'pr.beginUpdate': request<[tabId: string, commitMessage: string, shown?: ShownPullRequest], { pushed: boolean }>(),
  'pr.associatePr': command<[tabId: string, number: number, url: string]>(),
  'pr.addPendingMerge': request<[projectId: string, merge: PendingMerge]>(),
  'pr.removePendingMerge': request<[projectId: string, prNumber: number]>(),
  'pr.listPendingMerges': request<[projectId: string], PendingMerge[]>(),
  /** Tells of each create or update when it begins and ends, and a new page of all that were not forgotten. */
  'pr.onFlow': registeredSubscription<[run: PrFlowRun]>(),
  /** The user has seen how the tab's latest flow ended. */
  'pr.forgetFlow': command<[tabId: string]>(),
  'pr.onStepProgress': subscription<[progress: PrStepProgress], OfTab>(),
}
