import type { CreatedPullRequest, PrStepProgress } from '../../pull-requests'
import { command, request, subscription } from '../member'

type OfTab = (tabId: string, callback: (progress: PrStepProgress) => void) => () => void

export const pullRequestMembers = {
  'pr.beginCreate': request<[tabId: string, title: string, includeIssueKey: boolean], CreatedPullRequest>(),
  'pr.beginUpdate': request<[tabId: string, commitMessage: string], { pushed: boolean }>(),
  'pr.associatePr': command<[tabId: string, number: number, url: string]>(),
  'pr.onStepProgress': subscription<[progress: PrStepProgress], OfTab>(),
}
