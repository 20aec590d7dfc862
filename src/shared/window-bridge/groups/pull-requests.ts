import type { CreatedPullRequest, PendingMerge, PrStepProgress } from '../../pull-requests'
import { request, subscription } from '../member'

type OfTab = (tabId: string, callback: (progress: PrStepProgress) => void) => () => void

export const pullRequestMembers = {
  'pr.beginCreate': request<[tabId: string, title: string, includeIssueKey: boolean], CreatedPullRequest>(),
  'pr.beginUpdate': request<[tabId: string, commitMessage: string], { pushed: boolean }>(),
  'pr.addPendingMerge': request<[projectId: string, merge: PendingMerge]>(),
  'pr.removePendingMerge': request<[projectId: string, prNumber: number]>(),
  'pr.listPendingMerges': request<[projectId: string], PendingMerge[]>(),
  'pr.onStepProgress': subscription<[progress: PrStepProgress], OfTab>(),
}
